/*
 * Takes the address of a service's own MCP server and stores it with an existing connection.
 * takesServerAddress tells whether a connection needs this form at all, and ServerAddress shows it
 * and saves. Saving sends the trimmed address, then waits for onSaved, so the button stays busy
 * until the follow-up work is done too.
 */
import { useState } from 'react'
import type { ListedCredential, PlatformCatalogEntry } from '../../../../../../contract/index.ts'
import { STRANGERS } from '../../../../../../contract/workOf.ts'
import { ErrorLine, isFailure, useAction } from '../../../../../shared/index.ts'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import styles from './Connections.module.css'
import { TextField } from './CredentialInputs.tsx'

interface ServerAddressProps {
  connection: ListedCredential
  /**
   * Without an entry no server address is known, so takesServerAddress asks for one unless the
   * connection is a browser session.
   */
  entry: PlatformCatalogEntry | undefined
  /**
   * The result is awaited, so a promise returned here prolongs the saving.
   */
  onSaved(): unknown
}

/**
 * Whether the user has to enter the address of the service's own MCP server. Suites don't use one, and a password for
 * web pages opens none.
 */
export const takesServerAddress = (
  { authType }: ListedCredential,
  entry: PlatformCatalogEntry | undefined,
): boolean =>
  !entry?.isSuite &&
  authType !== 'browser_session' &&
  (!entry?.mcpServerUrl || entry.mcpServerUrl === 'local')

/** The form for the address of a service's own MCP server. */
export function ServerAddress({ connection, entry, onSaved }: ServerAddressProps) {
  const { id, alias, authType, platformName } = connection
  // Starts empty even if the connection has an address already; the old one isn't shown.
  const [address, setAddress] = useState('')
  const save = useAction(async () => {
    // The type goes along unchanged; only the address is new.
    const answer = await window.tavik.platforms.setCredentials(id, { authType, mcpServerUrl: address.trim() })
    // Leaves before onSaved, which must run only for an address that was stored.
    if (isFailure(answer)) return answer
    await onSaved()
  })
  // The Enter key clicks the submit button, so saving runs through its onClick. Stopping the
  // form's own submission keeps the page from loading again.
  return (
    <form className={styles.box} onSubmit={event => event.preventDefault()}>
      <p className="second">
        {entry && !entry.needsServer
          ? `Agents can only read in ${platformName}. Through its own MCP server they can do more.`
          : `Agents work in ${platformName} through its own MCP server. Find the address in ${platformName}’s documentation.`}
      </p>
      <div className={styles.line}>
        <TextField
          regId={`settings.server-address.${id}`}
          label={`Address of the MCP server of ${alias}`}
          placeholder="https://mcp.example.com/mcp"
          holdsSecret
          value={address}
          onChange={event => setAddress(event.target.value)}
        />
        <WorkButton
          regId={`settings.save-server.${id}`}
          surface="settings"
          type="submit"
          className="button small"
          disabled={!address.trim()}
          underWay={save.underWay}
          onClick={save.run}
        >
          {save.underWay ? 'Connecting…' : 'Connect'}
        </WorkButton>
      </div>
      <ErrorLine data-tvk-work-of={STRANGERS}>{save.error}</ErrorLine>
    </form>
  )
}
