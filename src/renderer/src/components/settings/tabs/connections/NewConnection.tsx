/*
 * Collects a label, a connection type, an address and credentials for one catalog entry and hands
 * them to platforms.add. The chosen type drives the rest: it decides which credential fields
 * appear, which address is asked for and which of the typed values are sent. Values typed for
 * another type stay in the state, so saving has to filter them. After a success the new credential
 * goes to onAdded; a failure goes back to useAction, whose result the form frame takes as save.
 */
import { useState } from 'react'
import type { PlatformAuthType } from '../../../../../../contract/index.ts'
import { DEFAULT_WS_ID } from '../../../../../../contract/workspace.ts'
import { isFailure, useAction } from '../../../../../shared/index.ts'
import { Captioned } from '../../../controls/Captioned.tsx'
import { KeyProtection } from '../../../controls/KeyProtection.tsx'
import { RegSelect } from '../../../controls/RegSelect.tsx'
import { CredentialInputs, type Entered, TextField } from './CredentialInputs.tsx'
import { CRED_FIELD_DEFS, fieldInWords, fieldsOf } from './credentialFields.ts'
import { FormFrame, type NewConnectionProps } from './FormFrame.tsx'

/** The form for connecting a service with a key, a password or the address of an MCP server. */
export function NewConnection({ entry, onAdded, onBack }: NewConnectionProps) {
  // An entry without a website counts as custom too. That changes the captions, makes the label
  // required and offers a base URL for types other than "mcp".
  const isCustom = entry.id.startsWith('custom') || !entry.website
  // Only the exact id "custom_platform" starts with a blank label. Another entry that counts as
  // custom starts with its own name, so its form isn't held back for want of a label.
  const [label, setLabel] = useState(entry.id === 'custom_platform' ? '' : entry.name)
  const [authType, setAuthType] = useState(entry.primaryAuthType)
  // The word "local" must not end up in the field, because whatever is there is sent as the
  // address.
  const [mcpServerUrl, setMcpServerUrl] = useState(remote(entry.mcpServerUrl))
  const [customBaseUrl, setCustomBaseUrl] = useState('')
  // Not cleared when the type changes, so going back to a type finds its values again.
  const [entered, setEntered] = useState<Entered>({})
  const fields = fieldsOf(CRED_FIELD_DEFS, authType)
  const isServer = authType === 'mcp'

  const save = useAction(async () => {
    const chosen = label.trim()
    // A blank or unchanged label leads to a free variant of the entry's name. A label of the
    // user's own is taken as it is, even if another connection has it.
    const name = chosen && chosen !== entry.name ? chosen : await unusedName(entry.name)
    // Only sends the fields of the chosen type, not what was typed for another one.
    const own = Object.fromEntries(fields.flatMap(({ key }) => (entered[key] ? [[key, entered[key]]] : [])))
    // An address that is left out adds no property at all, since spreading false or an empty
    // string adds nothing. The single key is the first one present of apiKey, token and
    // gatewayToken; if nothing was typed it is undefined, and own is an empty object.
    const answer = await window.tavik.platforms.add(
      {
        workspaceId: DEFAULT_WS_ID,
        platformId: entry.id,
        platformName: name,
        platformIcon: entry.icon,
        category: entry.category,
        authType,
        alias: name,
        ...(isServer && mcpServerUrl.trim() && { mcpServerUrl: mcpServerUrl.trim() }),
        ...(!isServer && customBaseUrl && { customBaseUrl }),
      },
      own.apiKey ?? own.token ?? own.gatewayToken,
      own,
    )
    // The answer is returned in both cases, so that useAction gets to see a failure.
    if (!isFailure(answer)) onAdded(answer.credential)
    return answer
  })

  // A blank label holds back only a custom service; for others saving falls back on the entry's
  // name. The value of the type list is looked up among the supported types, which gives it its
  // type without a cast, and an unknown value falls back on the primary one.
  return (
    <FormFrame
      entry={entry}
      title={label.trim() || entry.name}
      save={save}
      saveLabel={save.underWay ? 'Adding…' : 'Add platform'}
      isIncomplete={isCustom && !label.trim()}
      back={{ label: '← Back', onClick: onBack }}
    >
      <Captioned caption={isCustom ? 'Platform name' : 'Label'}>
        <TextField
          regId="settings.alias"
          label={isCustom ? 'Platform name' : 'Label'}
          placeholder={isCustom ? 'e.g. My Company CRM' : `e.g. Work ${entry.name}`}
          value={label}
          onChange={event => setLabel(event.target.value)}
        />
      </Captioned>
      <Captioned caption="Connection type">
        <RegSelect
          regId="settings.auth-type"
          surface="settings"
          label="Connection type"
          className="field"
          value={authType}
          onChange={event =>
            setAuthType(
              entry.supportedAuthTypes.find(type => type === event.target.value) ?? entry.primaryAuthType,
            )
          }
        >
          {entry.supportedAuthTypes.map(type => (
            <option key={type} value={type}>
              {fieldInWords(type)}
            </option>
          ))}
        </RegSelect>
      </Captioned>
      {isServer && (
        <Captioned caption="MCP Server URL">
          <TextField
            regId="settings.mcp-url"
            label="MCP Server URL"
            placeholder={remote(entry.mcpServerUrl) || 'https://mcp.example.com/mcp'}
            holdsSecret
            value={mcpServerUrl}
            onChange={event => setMcpServerUrl(event.target.value)}
          />
        </Captioned>
      )}
      {isCustom && !isServer && (
        <Captioned caption="Base URL">
          <TextField
            regId="settings.base-url"
            label="Base URL"
            placeholder="https://api.example.com/v1"
            value={customBaseUrl}
            onChange={event => setCustomBaseUrl(event.target.value)}
          />
        </Captioned>
      )}
      {!isServer && <Limits entry={entry} authType={authType} />}
      <p className="caption">
        🔒 Credentials — <KeyProtection />
      </p>
      <CredentialInputs
        regId="settings.toggle-cred-fields-3"
        fields={fields}
        entered={entered}
        onChange={setEntered}
      />
      {authType !== 'browser_session' && (
        <p className="second">Leave blank to configure credentials later.</p>
      )}
    </FormFrame>
  )
}

/** The name of a service; with a number if a connection has it already, so that they can be told apart. */
async function unusedName(name: string): Promise<string> {
  // Read anew at each save, so connections added since the form was opened count as well.
  const taken = (await window.tavik.platforms.list(DEFAULT_WS_ID)).map(({ alias }) => alias)
  let unused = name
  // With "Notion" and "Notion 2" taken, the loop tries both, then ends with "Notion 3". The
  // comparison is exact, so "notion" doesn't block "Notion".
  for (let number = 2; taken.includes(unused); number++) unused = `${name} ${number}`
  return unused
}

/** Says what the connection can't be used for, before the user adds it. */
function Limits({ entry, authType }: Pick<NewConnectionProps, 'entry'> & { authType: PlatformAuthType }) {
  // Comes before the check for a server, so that this notice wins for a service that needs one
  // too.
  if (authType === 'browser_session') {
    return <p className="second">Agents can’t use a sign-in of this kind yet.</p>
  }
  // The type "mcp" doesn't get this far, because the form leaves this notice out for it.
  if (!entry.needsServer) return null
  return (
    <p className="second">
      A key alone does nothing here yet: agents work in {entry.website ? entry.name : 'this service'} through
      its own MCP server. Enter the server’s address on the card that appears.
    </p>
  )
}

/** The address of a server; empty for "local", which means that it has none. */
const remote = (address = '') => (address === 'local' ? '' : address)
