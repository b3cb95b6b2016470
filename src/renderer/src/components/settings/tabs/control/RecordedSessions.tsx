/*
 * Lists the recorded sessions, opens one at a time to show its screenshots, and deletes them one
 * by one, all together or by expiry. The list belongs to the caller, who passes it in as a
 * reading; after each deletion it is read again instead of being edited here. Both delete buttons
 * only fill a list of ids, which opens a single confirmation, and the deletion starts when that is
 * confirmed. Purging expired recordings runs directly, without the question.
 */
import { useState } from 'react'
import { createPortal } from 'react-dom'
import type { RecordingSession } from '../../../../../../contract/index.ts'
import { toTavikFileUrl } from '../../../../../shared/fileUrl.ts'
import {
  ErrorLine,
  isOpenAfterPress,
  type Reading,
  RegButton,
  useAction,
} from '../../../../../shared/index.ts'
import { counted, inFull } from '../../../../lib/wording.ts'
import { Confirmation } from '../../../layers/Confirmation.tsx'
import parts from '../parts.module.css'
import { Section } from '../parts.tsx'
import styles from './Control.module.css'

export function RecordedSessions({ sessions }: { sessions: Reading<RecordingSession[]> }) {
  const { control } = window.tavik
  // The id of the open session, or null. Since it is an id and not the session itself, the same
  // row stays open when the list is read again and holds new objects. Choosing another row
  // replaces it, so no two are open together.
  const [selected, setSelected] = useState<string | null>(null)
  /** The ids of the recordings that the user is asked to delete. */
  const [doomed, setDoomed] = useState<readonly string[]>([])
  // Takes no ids: which recordings count as expired is decided behind `recordingPurge`.
  const purge = useAction(async () => {
    await control.recordingPurge()
    // The list is read only after the purge has finished, since an earlier reading could still
    // contain what is being removed.
    await sessions.again()
  })
  // Gets the ids as an argument, so emptying `doomed` when the question closes doesn't change what
  // is being deleted. One id from an opened session and the full list from DELETE ALL take the
  // same path.
  const remove = useAction(async (ids: readonly string[]) => {
    await control.recordingDelete(ids)
    await sessions.again()
  })
  // Before the first answer this is an empty list, so the caption counts 0 and the two buttons for
  // all sessions are hidden. The text for "no sessions" checks `sessions.value` itself, so it
  // doesn't appear while the list is still loading.
  const all = sessions.value ?? []

  // The confirmation is open exactly while `doomed` has ids, and closing it empties that list.
  // DELETE ALL copies the ids at the moment of the press, so a session that joins the list
  // afterwards is not among them, and the number in the question matches what will be deleted.
  return (
    <Section
      caption={`RECORDED SESSIONS (${all.length})`}
      action={
        all.length > 0 && (
          <span className={parts.actions}>
            <RegButton
              regId="settings.purge-expired"
              surface="settings"
              className="button small"
              onClick={() => purge.run()}
            >
              PURGE EXPIRED
            </RegButton>
            <RegButton
              regId="settings.delete-recordings"
              surface="settings"
              className="button small destructive"
              onClick={() => setDoomed(all.map(({ sessionId }) => sessionId))}
            >
              DELETE ALL
            </RegButton>
          </span>
        )
      }
    >
      {sessions.value?.length === 0 && (
        <p className="empty">No sessions recorded yet. Enable screenshots or video mode above to start.</p>
      )}
      <ul className="plain">
        {all.map(session => (
          <li key={session.sessionId}>
            <RegButton
              regId={`settings.selected-session.${session.sessionId}`}
              surface="settings"
              className={styles.session}
              aria-expanded={selected === session.sessionId}
              onClick={event =>
                setSelected(
                  isOpenAfterPress(selected === session.sessionId, event) ? session.sessionId : null,
                )
              }
            >
              <span className="value">{session.sessionId.slice(0, 8)}</span>
              <span>{inFull(session.startedAt)}</span>
              <span className="value">{counted(session.screenshots.length, 'shot')}</span>
              {!session.endedAt && <span className={`value ${parts.warning}`}>in progress</span>}
            </RegButton>
            {selected === session.sessionId && (
              <Opened session={session} onDelete={() => setDoomed([session.sessionId])} />
            )}
          </li>
        ))}
      </ul>
      <ErrorLine>{purge.error ?? remove.error ?? sessions.error}</ErrorLine>
      {/* Drawn outside of the drawer, since that moves everything inside it, even what is fixed to the window. */}
      {createPortal(
        <Confirmation
          open={doomed.length > 0}
          regId="settings.recordings-question"
          title="Delete recordings?"
          action="Delete"
          onConfirm={() => remove.run(doomed)}
          onClose={() => setDoomed([])}
        >
          {counted(doomed.length, 'session')} with all screenshots will be deleted.{' '}
          <strong>This cannot be undone.</strong>
        </Confirmation>,
        document.body,
      )}
    </Section>
  )
}

/**
 * The details below an open row. It asks for deletion through `onDelete`, which only opens the
 * question in the parent, and it exists only while its row is selected.
 */
function Opened({ session, onDelete }: { session: RecordingSession; onDelete(): unknown }) {
  // The path of the enlarged screenshot, or null. It is lost when the row closes, so a session
  // opens again with no picture enlarged.
  const [enlarged, setEnlarged] = useState<string | null>(null)
  // The small pictures load lazily, as a session can have many of them. Pressing one enlarges it
  // below the row of pictures, and another press on the same one can close it again, as decided by
  // `isOpenAfterPress`. Without screenshots only the delete button is left.
  return (
    <div className={styles.opened}>
      {session.screenshots.length > 0 && (
        <div className={styles.shots}>
          {session.screenshots.map((path, index) => (
            <RegButton
              key={path}
              regId={`settings.selected-img.${index}`}
              surface="settings"
              className={styles.shot}
              aria-pressed={enlarged === path}
              onClick={event => setEnlarged(isOpenAfterPress(enlarged === path, event) ? path : null)}
            >
              <img src={toTavikFileUrl(path)} alt={`shot ${index}`} loading="lazy" />
            </RegButton>
          ))}
        </div>
      )}
      {enlarged && (
        <img
          className={styles.enlarged}
          src={toTavikFileUrl(enlarged)}
          alt="The chosen screenshot"
          // The picture may lie below the edge, so it is scrolled into sight.
          onLoad={event => event.currentTarget.scrollIntoView({ block: 'nearest' })}
        />
      )}
      <RegButton
        regId={`settings.delete-recording.${session.sessionId}`}
        surface="settings"
        className="button small destructive"
        onClick={onDelete}
      >
        DELETE SESSION
      </RegButton>
    </div>
  )
}
