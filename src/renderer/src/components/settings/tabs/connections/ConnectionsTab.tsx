/*
 * Lists the stored connections and holds the two dialogs for adding one and for entering its keys.
 * The catalogue and the connections are requested separately and joined by platformId in entryOf.
 * Adding leads straight to the credentials dialog if the new connection has none. After an
 * addition, a removal or saved credentials, the connections are read again, and the cards follow
 * from that.
 */
import { useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import type { PlatformCredential } from '../../../../../../contract/index.ts'
import { ErrorLine, RegButton, useRequest } from '../../../../../shared/index.ts'
import { useLostFocus } from '../../useLostFocus.ts'
import { AddPlatformModal, CUSTOM_PLATFORM_STUB } from './AddPlatformModal.tsx'
import { ConfigureCredentialsModal } from './ConfigureCredentialsModal.tsx'
import { ConnectionCard } from './ConnectionCard.tsx'
import styles from './Connections.module.css'
import { useConnections } from './useConnections.ts'
import { VoiceProvider } from './VoiceProvider.tsx'
import { WebSearchCard } from './WebSearchCard.tsx'

/** The accounts at other services, and the services for web search and speech. */
export function ConnectionsTab() {
  const catalog = useRequest(() => window.tavik.platforms.catalog())
  const connections = useConnections()
  const [adding, setAdding] = useState(false)
  // The connection whose dialog is open, or null. It is the object as it was at the click, so a
  // later reading of the list doesn't change what the dialog shows.
  const [configured, setConfigured] = useState<PlatformCredential | null>(null)
  const opener = useRef<HTMLButtonElement>(null)
  // Removing a card also removes the button that was pressed in it. The count changes with it, and
  // the add button is the element handed over for the focus.
  useLostFocus(opener, connections.value?.length)
  // The custom platform is appended, so its connections find an entry even before the catalogue
  // has arrived. If the catalogue had the same id, its entry would win, since find takes the
  // first.
  const entryOf = ({ platformId }: PlatformCredential) =>
    [...(catalog.value ?? []), CUSTOM_PLATFORM_STUB].find(({ id }) => id === platformId)

  // For a connection without an entry, isKnown follows the catalogue: undefined while that is
  // loading, false once it is there. Even an empty catalogue gives false, as [] is truthy. So the
  // dialog doesn't call a platform unavailable too early.
  return (
    <>
      <header className={styles.head}>
        <div>
          <h3 className="title">Platform connections</h3>
          <p className="second">
            Connect multiple accounts per platform · agents inherit access you grant them
          </p>
        </div>
        <RegButton
          regId="settings.add-platform"
          surface="settings"
          ref={opener}
          className="button primary"
          onClick={() => setAdding(true)}
        >
          + Add platform
        </RegButton>
      </header>
      <section className={styles.note} aria-label="MCP-ready platforms">
        <h3 className="title">🤖 MCP-ready platforms</h3>
        <p className="second">
          GitHub, Google Drive, Slack, Notion, and PostgreSQL support the Model Context Protocol. Prefer MCP
          when available.
        </p>
      </section>

      <WebSearchCard />
      <ErrorLine>{connections.error}</ErrorLine>
      {connections.value?.length === 0 && (
        <p className={`empty ${styles.none}`}>
          No platforms connected. Add one to give agents access to external services.
        </p>
      )}
      <ul className="plain">
        {connections.value?.map(connection => (
          <ConnectionCard
            key={connection.id}
            connection={connection}
            entry={entryOf(connection)}
            connections={connections}
            onConfigure={() => setConfigured(connection)}
            onRemoved={connections.again}
          />
        ))}
      </ul>
      <VoiceProvider />

      {/* Drawn outside of the drawer, since that moves everything inside it, even what is fixed to the window. */}
      {createPortal(
        <>
          <AddPlatformModal
            open={adding}
            catalog={catalog.value ?? []}
            onAdded={connection => {
              if (!connection.hasCredentials) setConfigured(connection)
              // Not awaited: the credentials dialog can open while the list is still being read.
              void connections.again()
            }}
            onClose={() => setAdding(false)}
          />
          <ConfigureCredentialsModal
            connection={configured}
            isKnown={configured && entryOf(configured) ? true : catalog.value && false}
            onSaved={async () => {
              // This closes the dialog at once, but configured keeps its value within this call,
              // so the id is still at hand two lines below.
              setConfigured(null)
              await connections.again()
              // Comes after the new reading, so the card keeps its old notes until the list
              // reflects the new credentials.
              if (configured) connections.forget(configured.id)
            }}
            onClose={() => setConfigured(null)}
          />
        </>,
        document.body,
      )}
    </>
  )
}
