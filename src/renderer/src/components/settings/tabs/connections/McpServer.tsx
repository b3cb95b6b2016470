/*
 * Verifies a connection's MCP server, leads through its sign-in and draws the controls for both.
 * useMcp turns each answer into notes kept outside of these components; McpBadge and McpServer
 * read them back from its result. A verification can end in success, an error or the need to sign
 * in, and a sign-in can in turn need a client that the user registers by hand. The form for that
 * client then starts the sign-in again with the data entered.
 */
import { ADDRESSES } from '../../../../../../contract/addresses.ts'
import type { ListedCredential } from '../../../../../../contract/index.ts'
import { STRANGERS } from '../../../../../../contract/workOf.ts'
import { ErrorLine, failureSentence, messageOf, RegButton } from '../../../../../shared/index.ts'
import { counted, when } from '../../../../lib/wording.ts'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import styles from './Connections.module.css'
import { TextField } from './CredentialInputs.tsx'
import type { Connections, Noted } from './useConnections.ts'

type Mcp = ReturnType<typeof useMcp>

/** Asks the connection's own MCP server, and keeps the answers for as long as the drawer is open. */
export function useMcp({ id }: ListedCredential, { note, noteAnswer, noteOf, again }: Connections) {
  // The common path of verifying and signing in: mark the request as under way, wait for the
  // answer, note its outcome, then read the connections again. The order keeps the outcome in the
  // notes by the time the list is new.
  async function ask(
    underWay: Noted['underWay'],
    request: () => ReturnType<
      typeof window.tavik.platforms.mcpVerify | typeof window.tavik.platforms.mcpOAuthStart
    >,
  ) {
    // Unique to this request. It is noted now and handed over again with the answer, so an answer
    // can be matched to the request it belongs to.
    const asked = Symbol()
    // Clears the last error and tool count. needsOAuth, needsClientAt and the client data aren't
    // named, so the sign-in controls needn't vanish while their own request runs.
    note(id, { underWay, asked, mcpError: null, toolCount: undefined })
    // A rejected request takes the shape of a failed answer, so outcomeOf handles both the same
    // way and the error ends up in mcpError.
    const answer = await request().catch(error => ({ ok: false as const, error: messageOf(error) }))
    // This also removes the answer of an earlier test, which is out of date.
    noteAnswer(id, asked, { underWay: undefined, answer: undefined, ...outcomeOf(answer) })
    await again()
    return answer
  }

  // The noted fields and the functions form one object, so the components need only this one
  // value.
  return {
    ...noteOf(id),
    // What is typed goes into the notes and not into component state, so it outlasts the form.
    enter: (client: Pick<Noted, 'clientId' | 'clientSecret'>) => note(id, client),
    verify: () => ask('verifying', () => window.tavik.platforms.mcpVerify(id)),
    signIn: (client?: { clientId: string; clientSecret?: string }) =>
      ask('signing in', () => window.tavik.platforms.mcpOAuthStart(id, client)),
  }
}

type Answer = Awaited<
  ReturnType<typeof window.tavik.platforms.mcpVerify | typeof window.tavik.platforms.mcpOAuthStart>
>

/**
 * Translates an answer into the notes to change. Each case names only its own fields.
 */
function outcomeOf(answer: Answer): Noted {
  // Success ends the whole sign-in, so its leftovers go too: the client form closes and the secret
  // doesn't linger in the notes.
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
    // Keeps just the host, since the user only has to recognise the server; path and query are
    // dropped. Its being set is also what opens the client form.
    return { needsClientAt: new URL(answer.authServerMetadata.authorizationEndpoint).host }
  }
  return { mcpError: failureSentence(answer) }
}

export function McpBadge({ connection, mcp }: { connection: ListedCredential; mcp: Mcp }) {
  const { mcpVerified, mcpVerifiedAt } = connection
  if (!mcpVerified) return <span className="badge">MCP unverified</span>
  // The tool count is known only from a fresh answer; otherwise the stored time has to do. The
  // comparison with undefined matters, as a count of 0 is a result and is shown as one.
  const found = mcp.toolCount === undefined ? verified(mcpVerifiedAt) : counted(mcp.toolCount, 'tool')
  return <span className={`badge ${styles.verified}`}>MCP ✓ {found}</span>
}

const verified = (at: string | null) => (at ? `verified ${when(at)}` : 'verified')

export function McpServer({
  connection: { id, alias, mcpVerified },
  mcp,
  onChangeAddress,
}: {
  connection: ListedCredential
  mcp: Mcp
  /** Absent if the server has a public address, which can't be changed. */
  onChangeAddress: (() => void) | undefined
}) {
  // The empty defaults keep both inputs controlled by React before anything has been typed.
  const { underWay, mcpError, needsOAuth, needsClientAt, clientId = '', clientSecret = '' } = mcp
  // One flag for all the work buttons here, so verifying and signing in show as busy together. The
  // button texts look at underWay itself to tell which of the two is running.
  const busy = underWay !== undefined
  // The sign-in hint gives way while a request runs or the client form is open. That form leaves
  // out an empty secret: 'abc' and '' send { clientId: 'abc' }, as spreading '' adds nothing.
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
        {onChangeAddress && (
          <RegButton
            regId={`settings.change-server.${id}`}
            surface="settings"
            label={`Change the address of the MCP server of ${alias}`}
            className="button small bare"
            onClick={onChangeAddress}
          >
            Change address
          </RegButton>
        )}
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
      </div>
      {underWay === 'signing in' && <SignInUnderWay id={id} />}
      {needsOAuth && !busy && !needsClientAt && !mcpVerified && (
        <p className="second">
          This server asks you to sign in. If it takes a key, enter one under “Configure”.
        </p>
      )}
      <ErrorLine data-tvk-work-of={STRANGERS}>{mcpError}</ErrorLine>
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
            onChange={event => mcp.enter({ clientId: event.target.value })}
          />
          <TextField
            regId="settings.client-secret-if-required"
            label="Client Secret (if required)"
            placeholder="Client Secret (if required)"
            type="password"
            value={clientSecret}
            onChange={event => mcp.enter({ clientSecret: event.target.value })}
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

/** Shown while the user signs in in their browser. An error there can't be noticed here, so they can cancel. */
export const SignInUnderWay = ({ id }: { id: string }) => (
  <div className={styles.line}>
    <p className="second" role="status">
      Finish the sign-in in your browser. If it shows an error, cancel here and try again.
    </p>
    <RegButton
      regId={`settings.cancel-sign-in.${id}`}
      surface="settings"
      className="button small bare"
      onClick={() => window.tavik.platforms.cancelSignIn()}
    >
      Cancel sign-in
    </RegButton>
  </div>
)
