import { ADDRESSES } from '../../../../../../contract/addresses.ts'
import type { ListedCredential } from '../../../../../../contract/index.ts'
import { failureSentence, messageOf, RegButton } from '../../../../../shared/index.ts'
import { counted, when } from '../../../../lib/wording.ts'
import { ErrorLine } from '../../../controls/ErrorLine.tsx'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import { useKept } from '../../kept.tsx'
import styles from './Connections.module.css'
import { TextField } from './CredentialInputs.tsx'

interface McpState {
  readonly underWay?: 'verifying' | 'signing in'
  readonly toolCount?: number
  readonly error?: string | null
  readonly needsOAuth?: boolean
  /** Where the user has to register a client by hand. */
  readonly needsClientAt?: string | null
  readonly clientId?: string
  readonly clientSecret?: string
}

type Mcp = ReturnType<typeof useMcp>

/** The connection's own MCP server, as far as this drawer has asked it. */
export function useMcp({ id }: ListedCredential, onChanged: () => unknown) {
  const [state, setState] = useKept<McpState>(`connections.mcp.${id}`, {})
  const change = (next: McpState) => setState(last => ({ ...last, ...next }))

  async function ask(
    underWay: McpState['underWay'],
    request: () => ReturnType<
      typeof window.tavik.platforms.mcpVerify | typeof window.tavik.platforms.mcpOAuthStart
    >,
  ) {
    change({ underWay, error: null, toolCount: undefined })
    const answer = await request().catch(error => ({ ok: false as const, error: messageOf(error) }))
    change({ underWay: undefined, ...outcomeOf(answer) })
    await onChanged()
    return answer
  }

  return {
    ...state,
    change,
    verify: () => ask('verifying', () => window.tavik.platforms.mcpVerify(id)),
    signIn: (client?: { clientId: string; clientSecret?: string }) =>
      ask('signing in', () => window.tavik.platforms.mcpOAuthStart(id, client)),
  }
}

type Answer = Awaited<
  ReturnType<typeof window.tavik.platforms.mcpVerify | typeof window.tavik.platforms.mcpOAuthStart>
>

function outcomeOf(answer: Answer): McpState {
  if (answer.ok) {
    return {
      toolCount: answer.toolCount,
      needsOAuth: false,
      needsClientAt: null,
      clientId: '',
      clientSecret: '',
    }
  }
  if ('needsOAuth' in answer) return { needsOAuth: true }
  if ('needsManualReg' in answer) {
    return { needsClientAt: new URL(answer.authServerMetadata.authorizationEndpoint).host }
  }
  return { error: failureSentence(answer) }
}

export function McpBadge({ connection, mcp }: { connection: ListedCredential; mcp: Mcp }) {
  const { mcpVerified, mcpVerifiedAt } = connection
  if (!mcpVerified) return <span className="badge">MCP unverified</span>
  const found = mcp.toolCount === undefined ? verified(mcpVerifiedAt) : counted(mcp.toolCount, 'tool')
  return <span className={`badge ${styles.verified}`}>MCP ✓ {found}</span>
}

const verified = (at: string | null) => (at ? `verified ${when(at)}` : 'verified')

export function McpServer({
  connection: { id, alias, mcpVerified },
  mcp,
}: {
  connection: ListedCredential
  mcp: Mcp
}) {
  const { underWay, error, needsOAuth, needsClientAt, clientId = '', clientSecret = '' } = mcp
  const busy = underWay !== undefined
  return (
    <>
      <div className={styles.line}>
        <WorkButton
          regId={`settings.toggle-mcp-verify-busy.${id}`}
          surface="settings"
          label={`Verify the MCP server of ${alias}`}
          className="button small"
          underWay={busy}
          onClick={mcp.verify}
        >
          {underWay === 'verifying' ? '…' : 'Verify MCP'}
        </WorkButton>
        {needsOAuth && !mcpVerified && (
          <WorkButton
            regId={`settings.toggle-mcp-verify-busy-2.${id}`}
            surface="settings"
            className="button small"
            underWay={busy}
            onClick={() => mcp.signIn()}
          >
            {underWay === 'signing in' ? '…' : '🔑 Complete OAuth Setup'}
          </WorkButton>
        )}
        {underWay === 'signing in' && (
          <RegButton
            regId={`settings.cancel-sign-in.${id}`}
            surface="settings"
            className="button small bare"
            onClick={() => window.tavik.platforms.cancelSignIn()}
          >
            Cancel sign-in
          </RegButton>
        )}
      </div>
      {underWay === 'signing in' && (
        <p className="second" role="status">
          Finish the sign-in in your browser.
        </p>
      )}
      {needsOAuth && !busy && !needsClientAt && !mcpVerified && (
        <p className="second">This server asks you to sign in.</p>
      )}
      <ErrorLine>{error}</ErrorLine>
      {needsClientAt && (
        <form className={styles.box} onSubmit={event => event.preventDefault()}>
          <p className="second">
            This server requires manual client registration. Create an OAuth app at the authorization server
            and enter the credentials. The server is {needsClientAt}; the app’s redirect address is{' '}
            {ADDRESSES['mcp-callback']}.
          </p>
          <TextField
            regId="settings.client-id"
            label="Client ID"
            placeholder="Client ID"
            value={clientId}
            onChange={event => mcp.change({ clientId: event.target.value })}
          />
          <TextField
            regId="settings.client-secret-if-required"
            label="Client Secret (if required)"
            placeholder="Client Secret (if required)"
            type="password"
            value={clientSecret}
            onChange={event => mcp.change({ clientSecret: event.target.value })}
          />
          <WorkButton
            regId={`settings.toggle-mcp-verify-busy-3.${id}`}
            surface="settings"
            type="submit"
            className="button small"
            disabled={!clientId.trim()}
            underWay={busy}
            onClick={() => mcp.signIn({ clientId, ...(clientSecret && { clientSecret }) })}
          >
            {busy ? '…' : 'Authorize'}
          </WorkButton>
        </form>
      )}
    </>
  )
}
