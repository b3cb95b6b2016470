/*
 * Lists the standing approvals for classes of computer-use actions and lets the user revoke each
 * one. Revoking calls the governance API and then reads the list again, so a row leaves only when
 * the new list lacks it. Application names that end in a process number are shown without it and
 * marked as allowed until the application is closed.
 */
import { DEFAULT_WS_ID } from '../../../../../../contract/workspace.ts'
import { ErrorLine, RegButton, useAction } from '../../../../../shared/index.ts'
import { useGoverned } from '../../../../lib/useGoverned.ts'
import { dateOf } from '../../../../lib/wording.ts'
import styles from '../parts.module.css'
import { Row, Section } from '../parts.tsx'

/** On Windows an application is named by its process, and the approval ends with that. The number isn't shown. */
const PROCESS = /:\d+$/
/**
 * For example, notes.exe:4120 becomes notes.exe, while com.notes has no colon and digits at its
 * end and stays whole. The short name is for display only, as revoking goes by the grant's id.
 */
const nameOf = (targetApp: string) => targetApp.replace(PROCESS, '')

/** Kinds of actions for which the user doesn't want to be asked again, each in one application. */
export function StandingGrantsList() {
  const grants = useGoverned(() => window.tavik.governance.listCuClassGrants(DEFAULT_WS_ID))
  // If revoking fails, the list isn't read again: the row stays and the error shows below the
  // list.
  const revoke = useAction(async (id: string) => {
    await window.tavik.governance.revokeCuClassGrant(id)
    await grants.again()
  })
  return (
    <Section caption="Standing computer-use approvals" rows={grants.value?.length}>
      <p className="second">
        Actions you chose to stop being asked about, each in one application. Revoking one means the next task
        asks again.
      </p>
      {grants.value?.length === 0 && (
        <p className="empty">
          None. Every computer-use action that exceeds what a task declared is asked about individually.
        </p>
      )}
      <ul className="plain">
        {grants.value?.map(({ id, actionClass, targetApp, grantedAt }) => (
          <Row
            key={id}
            title={
              <>
                <span className={`badge ${styles.good}`}>{actionClass}</span> in {nameOf(targetApp)}
              </>
            }
            facts={`Allowed ${dateOf(grantedAt)}${PROCESS.test(targetApp) ? ', until it is closed' : ''}`}
            actions={
              <RegButton
                regId={`governance.cuGrant.revoke.${id}`}
                surface="settings"
                className="button small destructive"
                aria-label={`Revoke ${actionClass} in ${nameOf(targetApp)}`}
                onClick={() => revoke.run(id)}
              >
                Revoke
              </RegButton>
            }
          />
        ))}
      </ul>
      <ErrorLine>{revoke.error ?? grants.error}</ErrorLine>
    </Section>
  )
}
