/*
 * Lists the named MCP servers of a connection and lets the user add, verify and remove them. The
 * list is requested once per connection and kept in endpoints; adding and removing put the list
 * from their answer in its place, while verifying reads it again. NamedServers owns the verify and
 * remove actions and hands them to the rows. NewServer owns its fields and its add action, and
 * passes the result up, where the new server is verified at once.
 */
import { useState } from 'react'
import type { ListedCredential, McpEndpoint } from '../../../../../../contract/index.ts'
import { STRANGERS } from '../../../../../../contract/workOf.ts'
import { ErrorLine, isFailure, RegButton, useAction, useRequest } from '../../../../../shared/index.ts'
import { counted } from '../../../../lib/wording.ts'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import { notifyConnectionsChanged } from '../../../records/useAccounts.ts'
import styles from './Connections.module.css'
import { TextField } from './CredentialInputs.tsx'

/** Further MCP servers for the same account, each with a name. */
export function NamedServers({ connection }: { connection: ListedCredential }) {
  const { id, platformId, alias } = connection
  // The id is given as a dependency, because the request reads the servers of just this
  // connection.
  const endpoints = useRequest(() => window.tavik.platforms.mcpListEndpoints(id), [id])
  const [adding, setAdding] = useState(false)
  // The connection's own server is shown above.
  const named = endpoints.value?.filter(({ productId }) => productId !== platformId) ?? []

  // One action serves all rows. While one server is being verified, each unverified row shows its
  // button as busy.
  const verify = useAction(async (productId: string) => {
    const answer = await window.tavik.platforms.mcpVerify(id, productId)
    // Done before the answer is looked at, so the list is up to date even when the server turns
    // out to want a sign-in.
    await endpoints.again()
    notifyConnectionsChanged()
    // These servers have no sign-in of their own here. Throwing turns the answer into this
    // action's error, which is drawn below the list with the way out.
    if ('needsOAuth' in answer) {
      throw new Error(
        `“${productId}” asks for a key or a sign-in of its own. Add it with “+ Add platform” as a Custom MCP Server.`,
      )
    }
    return answer
  })
  // The answer is the list that remains, so no second request is needed. If the call is rejected,
  // replace isn't reached and the old list stays.
  const remove = useAction(async (productId: string) =>
    endpoints.replace(await window.tavik.platforms.mcpRemoveEndpoint(id, productId)),
  )

  return (
    <section className={styles.servers} aria-label={`Named MCP servers of ${alias}`}>
      <div className={styles.line}>
        <h4 className="caption">Named MCP servers</h4>
        {!adding && (
          <RegButton
            regId={`settings.add-named-server.${id}`}
            surface="settings"
            className="button small bare"
            onClick={() => setAdding(true)}
          >
            + Add named server
          </RegButton>
        )}
      </div>
      {named.length > 0 && (
        <ul className="plain">
          {named.map(endpoint => (
            <Server
              key={endpoint.productId}
              endpoint={endpoint}
              verifying={verify.underWay}
              onVerify={() => verify.run(endpoint.productId)}
              onRemove={() => remove.run(endpoint.productId)}
            />
          ))}
        </ul>
      )}
      <ErrorLine>{remove.error && `Failed to remove endpoint: ${remove.error}`}</ErrorLine>
      <ErrorLine data-tvk-work-of={STRANGERS}>{verify.error}</ErrorLine>
      {adding && (
        <NewServer
          connection={connection}
          onAdded={(all, productId) => {
            // First the list, so that the new server has its row; then the form closes; then the
            // verification starts and shows in that row.
            endpoints.replace(all)
            setAdding(false)
            return verify.run(productId)
          }}
          onClose={() => setAdding(false)}
        />
      )}
    </section>
  )
}

interface ServerProps {
  endpoint: McpEndpoint
  /**
   * True while any server of this connection is being verified, not only this one.
   */
  verifying: boolean
  onVerify(): unknown
  onRemove(): unknown
}

/** A server in the list. Its address isn't shown, since it can contain a token. */
function Server({
  endpoint: { credentialId, productId, mcpVerified, toolCount },
  verifying,
  onVerify,
  onRemove,
}: ServerProps) {
  // A verified server shows its tool count instead of the button, with 0 if no count is stored.
  // Both ids are part of each regId, since the same product can occur under several connections.
  return (
    <li className={styles.line}>
      <span className={`value cut ${styles.product}`}>{productId}</span>
      {mcpVerified ? (
        <span className="value">✓ {counted(toolCount ?? 0, 'tool')}</span>
      ) : (
        <WorkButton
          regId={`settings.verify-server.${credentialId}.${productId}`}
          surface="settings"
          label={`Verify ${productId}`}
          className="button small"
          underWay={verifying}
          onClick={onVerify}
        >
          {verifying ? '…' : 'Verify'}
        </WorkButton>
      )}
      <RegButton
        regId={`settings.remove-3.${credentialId}.${productId}`}
        surface="settings"
        label={`Remove ${productId}`}
        className="button small destructive bare"
        onClick={onRemove}
      >
        Remove
      </RegButton>
    </li>
  )
}

interface NewServerProps {
  connection: ListedCredential
  /**
   * Gets the complete new list, not just the added server, and the id to pick the new one out of
   * it.
   */
  onAdded(endpoints: McpEndpoint[], productId: string): unknown
  onClose(): void
}

function NewServer({ connection: { id, platformId }, onAdded, onClose }: NewServerProps) {
  const [name, setName] = useState('')
  const [address, setAddress] = useState('')
  // The trimmed name is used throughout: for the check below, in the request and to enable the
  // button. So ' zoho_crm ' becomes 'zoho_crm', and a name of blanks counts as missing.
  const productId = name.trim()
  const add = useAction(async () => {
    // Checked before the request, as the list leaves out the entry with the platform's own id, and
    // a server added under it wouldn't appear there.
    if (productId === platformId) {
      throw new Error(`“${productId}” is the connection’s own server. Choose another name.`)
    }
    const answer = await window.tavik.platforms.mcpAddEndpoint(id, productId, address.trim())
    // The result of onAdded is returned, so this action also waits for the verification that
    // follows.
    if (!isFailure(answer)) return onAdded(answer, productId)
  })
  return (
    <form className={styles.box} onSubmit={event => event.preventDefault()}>
      <TextField
        regId="settings.server-name-product-id-e-g-zoho-cr"
        label="Server name / product ID (e.g. zoho_crm)"
        placeholder="Server name / product ID (e.g. zoho_crm)"
        value={name}
        onChange={event => setName(event.target.value)}
      />
      <TextField
        regId="settings.mcp-server-url"
        label="MCP Server URL"
        placeholder="MCP Server URL"
        holdsSecret
        value={address}
        onChange={event => setAddress(event.target.value)}
      />
      <ErrorLine data-tvk-work-of={STRANGERS}>
        {add.error && `Failed to add endpoint: ${add.error}`}
      </ErrorLine>
      <div className={styles.line}>
        <RegButton regId="settings.cancel-5" surface="settings" className="button small" onClick={onClose}>
          Cancel
        </RegButton>
        <WorkButton
          regId="settings.add"
          surface="settings"
          type="submit"
          className="button small"
          disabled={!productId || !address.trim()}
          underWay={add.underWay}
          onClick={add.run}
        >
          Add
        </WorkButton>
      </div>
    </form>
  )
}
