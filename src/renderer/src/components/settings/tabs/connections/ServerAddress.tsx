import { useState } from 'react'
import type { ListedCredential, PlatformCatalogEntry } from '../../../../../../contract/index.ts'
import { ErrorLine } from '../../../../../shared/ErrorLine.tsx'
import { isFailure, RegButton, useAction } from '../../../../../shared/index.ts'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import styles from './Connections.module.css'
import { TextField } from './CredentialInputs.tsx'

interface ServerAddressProps {
  connection: ListedCredential
  entry: PlatformCatalogEntry | undefined
  onSaved(): unknown
}

/** The address of the service's own MCP server, where the catalogue doesn't have it. */
export function ServerAddress({ connection, entry, onSaved }: ServerAddressProps) {
  const { id, alias, authType, platformName, hasServer } = connection
  const [address, setAddress] = useState('')
  const [changing, setChanging] = useState(false)
  const save = useAction(async () => {
    const answer = await window.tavik.platforms.setCredentials(id, { authType, mcpServerUrl: address.trim() })
    if (isFailure(answer)) return answer
    setAddress('')
    setChanging(false)
    await onSaved()
  })
  if (entry?.mcpServerUrl && entry.mcpServerUrl !== 'local') return null
  if (hasServer && !changing) {
    return (
      <RegButton
        regId={`settings.change-server.${id}`}
        surface="settings"
        label={`Change the address of the MCP server of ${alias}`}
        className={`button small bare ${styles.alone}`}
        onClick={() => setChanging(true)}
      >
        Change server address
      </RegButton>
    )
  }
  return (
    <form className={styles.box} onSubmit={event => event.preventDefault()}>
      <p className="second">
        {entry && !entry.needsServer
          ? `Agents can only read in ${platformName}. Through its own MCP server they can do more.`
          : `Agents work in ${platformName} through its own MCP server. Its documentation names the address.`}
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
      <ErrorLine>{save.error}</ErrorLine>
    </form>
  )
}
