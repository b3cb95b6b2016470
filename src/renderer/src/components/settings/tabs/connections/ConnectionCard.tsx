/*
 * Draws one connection as a list item with its state, its buttons, the last test result and the
 * parts for its MCP server. The stored facts come from the connection; passing facts such as a
 * running test or a dismissed failure come from the notes in connections, under the same id.
 * useMcp works on these notes too, and its one result feeds the badge, the Configure button and
 * the server part. The card keeps only whether the address form is open.
 */
import { useState } from 'react'
import type { ListedCredential, PlatformCatalogEntry } from '../../../../../../contract/index.ts'
import { STRANGERS } from '../../../../../../contract/workOf.ts'
import { ErrorLine, RegButton } from '../../../../../shared/index.ts'
import { when } from '../../../../lib/wording.ts'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import { useRemoval } from '../useRemoval.tsx'
import styles from './Connections.module.css'
import { McpBadge, McpServer, useMcp } from './McpServer.tsx'
import { NamedServers } from './NamedServers.tsx'
import { ServerAddress, takesServerAddress } from './ServerAddress.tsx'
import { SuiteAccount } from './SuiteAccount.tsx'
import type { Connections } from './useConnections.ts'

interface ConnectionCardProps {
  /**
   * As listed by the parent. The card doesn't alter it, so a new state shows up when the parent
   * passes a newly read one.
   */
  connection: ListedCredential
  /** Undefined if the platform is no longer in the catalogue. */
  entry: PlatformCatalogEntry | undefined
  /**
   * The parent's one useConnections result, handed to each card. Notes about this connection are
   * read and written through it by id.
   */
  connections: Connections
  onConfigure(): void
  onRemoved(): unknown
}

/**
 * A missing entry counts as no suite, so such a card can still offer Configure; the dialog then
 * tells the user whether keys can be entered.
 */
export function ConnectionCard({
  connection,
  entry,
  connections,
  onConfigure,
  onRemoved,
}: ConnectionCardProps) {
  const { id, alias, platformName, platformIcon, authType, isValid, hasCredentials } = connection
  // Before the first test there may be no testing note, and the default makes that count as not
  // under way.
  const { testing = false, answer, failedAt, dismissed } = connections.noteOf(id)
  const removal = useRemoval({
    kind: 'connection',
    id,
    name: alias,
    regId: `settings.remove-2.${id}`,
    action: 'Remove',
    fate: 'Its keys are deleted on this computer. To use it again, you have to connect it anew.',
    // The order matters: the list is read again only once the connection is gone. If the removal
    // is rejected, onRemoved isn't reached and the card stays.
    async remove() {
      await window.tavik.platforms.remove(id)
      await onRemoved()
    },
  })
  // Called once here and shared, so that the badge, the buttons and McpServer draw from the same
  // notes.
  const mcp = useMcp(connection, connections)
  const { hasServer } = connection
  const takesAddress = takesServerAddress(connection, entry)
  // Matters only if there is a server already. Without one, the address form is shown whenever the
  // connection takes an address, whatever this says.
  const [changing, setChanging] = useState(false)
  // Compared with false itself, since a connection without a test result isn't failing. The
  // Configure button uses !isValid instead, which covers both.
  const isFailing = isValid === false
  // Missing credentials outrank a test result: without them the state is 'empty' even if isValid
  // is true. With credentials, false gives 'failing', true gives 'working', and anything else
  // 'untested'.
  const state = !hasCredentials ? 'empty' : isFailing ? 'failing' : isValid ? 'working' : 'untested'

  // The test answer has three cases: a success line, an error line, or neither while there is no
  // answer. Dismissing a failure writes dismissed into the notes and leaves failedAt as it is;
  // both are checked before the line is drawn.
  return (
    <li className={styles.card} data-state={state} aria-label={alias}>
      <span aria-hidden="true">{platformIcon}</span>
      <div className={styles.name}>
        <span className="title cut" title={alias} dir="auto">
          {alias}
        </span>
        {hasServer && <McpBadge connection={connection} mcp={mcp} />}
      </div>
      <div className={styles.actions}>
        {/* A suite gets its keys only by signing in. For all others the user can enter a new key, even if nobody
            knows that the old one is wrong: many services can't be tested, and an MCP server can want another. */}
        {(!isValid || mcp.needsOAuth || mcp.mcpError) && !entry?.isSuite && (
          <RegButton
            regId="settings.configure"
            surface="settings"
            label={`Configure ${alias}`}
            className="button small"
            onClick={onConfigure}
          >
            Configure
          </RegButton>
        )}
        <WorkButton
          regId={`settings.test.${id}`}
          surface="settings"
          label={`Test ${alias}`}
          className="button small"
          underWay={testing}
          onClick={() => connections.test(id)}
        >
          {testing ? 'Testing…' : 'Test'}
        </WorkButton>
        <RegButton
          regId={`settings.remove-2.${id}`}
          surface="settings"
          label={`Remove ${alias}`}
          className="button small destructive bare"
          onClick={removal.run}
        >
          Remove
        </RegButton>
      </div>

      <span className={`value ${styles.status}`}>
        {platformName} · {authType} · <span className={styles.state}>{STATES[state]}</span>
      </span>
      <div className={styles.details}>
        {answer?.works && (
          <p className="second" role="status">
            ✓ {answer.text}
          </p>
        )}
        <ErrorLine data-tvk-work-of={STRANGERS}>{answer?.works === false && answer.text}</ErrorLine>
        <ErrorLine>{removal.error}</ErrorLine>
        {removal.question}
        {failedAt && !dismissed && (
          <p className={`value ${styles.failed}`}>
            last failed at {when(failedAt)}
            <RegButton
              regId="settings.dismiss"
              surface="settings"
              label={`Dismiss the last failure of ${alias}`}
              title="Dismiss"
              className="icon-button"
              onClick={() => connections.note(id, { dismissed: true })}
            >
              ×
            </RegButton>
          </p>
        )}
        {entry?.isSuite && <SuiteAccount connection={connection} entry={entry} connections={connections} />}
        {hasServer && (
          <McpServer
            connection={connection}
            mcp={mcp}
            onChangeAddress={takesAddress && !changing ? () => setChanging(true) : undefined}
          />
        )}
        {takesAddress && (changing || !hasServer) && (
          <ServerAddress
            connection={connection}
            entry={entry}
            onSaved={() => {
              // Closes the form first, so the verification runs with the normal server part in
              // view.
              setChanging(false)
              // A new address has to be verified anew. The promise is returned so that the form
              // can wait for it.
              return mcp.verify()
            }}
          />
        )}
        {hasServer && <NamedServers connection={connection} />}
      </div>
    </li>
  )
}

/**
 * The wording for each value of state in ConnectionCard. The same value goes into data-state, so a
 * new state needs an entry here and has to be known to the styles.
 */
const STATES = {
  empty: '⚠ not configured',
  working: '✓ connected',
  failing: '⚠ connection failed',
  untested: '● credentials stored',
}
