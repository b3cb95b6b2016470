/*
 * Reads the user's profile through the main process and shows it line by line, without a way to
 * change it. The marks in the text aren't shown, but what they name is put on each line as an
 * attribute.
 */
import { readIn, withoutMarks } from '../../../../../../contract/workOf.ts'
import { ErrorLine, RegButton, useRequest } from '../../../../../shared/index.ts'
import styles from './Profile.module.css'

/** Shows what the chief has noted about its user. */
export function ProfileTab() {
  // Before the first answer there is either "Loading…" or the error, never both. The button asks
  // again.
  const profile = useRequest(() => window.tavik.profile.readUser())
  // A file that doesn't exist and one with only blanks both end as "No profile yet", since the
  // content is trimmed for the check.
  const content = profile.value?.exists ? profile.value.content : ''
  return (
    <>
      <header className={styles.head}>
        <h3 className="title">User Profile</h3>
        <span className="badge">READ ONLY</span>
        <RegButton
          regId="settings.profile-refresh"
          surface="settings"
          className="button small"
          onClick={() => profile.again()}
        >
          REFRESH
        </RegButton>
      </header>
      <p className="second">
        What Chief understands about you (User.md), maintained by Chief as it learns. Read-only here.
      </p>
      <ErrorLine>{profile.error}</ErrorLine>
      {!profile.value ? (
        !profile.error && <p className="empty">Loading…</p>
      ) : content.trim() ? (
        <pre className={styles.content}>
          {content.split('\n').map((line, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the lines never change places
            <span key={index} data-tvk-work-of={readIn(line, []).join(' ') || undefined}>
              {`${withoutMarks(line)}\n`}
            </span>
          ))}
        </pre>
      ) : (
        <p className={`empty ${styles.none}`}>
          No profile yet — Chief writes this file as it gets to know you.
        </p>
      )}
    </>
  )
}
