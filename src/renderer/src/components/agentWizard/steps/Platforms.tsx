/*
 * Lists the configured platform connections and sets what access the agent has to each. The
 * connections come from useAccounts, the permissions from the record, and the two are matched by
 * credentialId. A connection with an entry in webPlatformPermissions is drawn as active; without
 * one, its level reads none. Choosing a level goes through permitConnection, while the approval
 * box changes an existing entry directly.
 */
import { useAccounts } from '../../records/useAccounts.ts'
import { WEB_ACCESS_LEVELS } from '../choices.ts'
import { permitConnection } from '../permissions.ts'
import { AccessRow, LevelSelect } from './AccessRow.tsx'
import type { StepProps } from './Step.tsx'
import styles from './Steps.module.css'

export function Platforms({ record, change }: StepProps) {
  const connections = useAccounts()
  // Waits for loading to end, so the notice doesn't flash up while the connections are still on
  // their way.
  const none = !connections.underWay && !connections.value?.length
  return (
    <div className={styles.groups}>
      <p className={`second ${styles.line}`}>
        Grant this agent access to configured platform connections. Manage global connections in Settings →
        Connections. Where you have ticked “Don't show this again”, no agent asks for approval: Settings →
        Governance lists these actions.
      </p>
      {none && (
        <div className={styles.none}>
          <p className="title">No platforms configured</p>
          <p className={`second ${styles.line}`}>Go to Settings → Connections to add platforms first.</p>
        </div>
      )}
      <div className={styles.rows}>
        {connections.value?.map(connection => {
          // Undefined if the agent has no entry for this connection. The row is then inactive and
          // hides the approval box, so the default of true for approval isn't seen.
          const permission = record.webPlatformPermissions.find(
            ({ credentialId }) => credentialId === connection.id,
          )
          return (
            <AccessRow
              key={connection.id}
              icon={connection.platformIcon}
              name={connection.alias}
              state={`${connection.platformName} · ${connection.authType}`}
              active={permission !== undefined}
              approval={{
                regId: 'settings.web-approval',
                required: permission?.requiresApproval ?? true,
                // Changes the matching entry only and never adds one. That is enough, because the
                // box is shown only if there is an entry.
                onChange: requiresApproval =>
                  change(last => ({
                    webPlatformPermissions: last.webPlatformPermissions.map(entry =>
                      entry.credentialId === connection.id ? { ...entry, requiresApproval } : entry,
                    ),
                  })),
              }}
            >
              <LevelSelect
                regId={`settings.web-access.${connection.id}`}
                name={connection.alias}
                levels={WEB_ACCESS_LEVELS}
                value={permission?.accessLevel ?? 'none'}
                onChange={level =>
                  change(last => ({
                    webPlatformPermissions: permitConnection(last.webPlatformPermissions, connection, level),
                  }))
                }
              />
            </AccessRow>
          )
        })}
      </div>
    </div>
  )
}
