/*
 * Lets the user search a catalogue of services, choose one, and connect it in a form that fits its
 * way of signing in. Choice holds the search text and the chosen entry, and shows either the list
 * or one of two forms. Going back clears the entry and returns to the list. When a form reports a
 * new connection, Choice closes the dialog if it is still mounted and passes the connection on in
 * either case.
 */
import { useEffect, useRef, useState } from 'react'
import type { PlatformCatalogEntry, PlatformCredential } from '../../../../../../contract/index.ts'
import { RegButton, RegClickable } from '../../../../../shared/index.ts'
import { Modal } from '../../../layers/Modal.tsx'
import { useLostFocus } from '../../useLostFocus.ts'
import { TextField } from './CredentialInputs.tsx'
import styles from './Dialogs.module.css'
import { NewConnection } from './NewConnection.tsx'
import { SuiteSignIn } from './SuiteSignIn.tsx'

/** The entry for "Add custom platform", which isn't in the catalogue. */
export const CUSTOM_PLATFORM_STUB: PlatformCatalogEntry = {
  id: 'custom_platform',
  name: 'Custom Platform',
  category: 'custom',
  icon: '🔗',
  track: 'B',
  description: 'Add any platform with a custom URL and credentials.',
  website: '',
  primaryAuthType: 'api_key',
  supportedAuthTypes: ['api_key', 'bearer_token', 'basic_auth', 'oauth2', 'mcp', 'custom'],
  hasMCP: false,
  needsServer: true,
  capabilities: { read: [], write: [], admin: [] },
}

/**
 * Both callbacks are needed on success: Choice calls onClose itself, so onAdded only has to deal
 * with the connection.
 */
interface AddPlatformModalProps {
  catalog: readonly PlatformCatalogEntry[]
  /**
   * Called when the connection was added. The dialog may be closed by then, since a sign-in in the browser goes on
   * without it.
   */
  onAdded(connection: PlatformCredential): void
  onClose(): void
}

/** The dialog that connects another service. The user chooses one, and signs in or enters a key. */
export function AddPlatformModal({ open, ...props }: AddPlatformModalProps & { open: boolean }) {
  // The state lives in Choice, below the modal, so this component has nothing to reset between two
  // openings.
  return (
    <Modal
      open={open}
      label="Add platform connection"
      layer="dialog"
      width={540}
      opener="settings.add-platform"
      onPressBeside={props.onClose}
      onClose={props.onClose}
    >
      <Choice {...props} />
    </Modal>
  )
}

function Choice({ catalog, onAdded, onClose }: AddPlatformModalProps) {
  // Held here and not in PlatformList, which is unmounted while a form is shown. The user
  // therefore finds the same search after going back.
  const [search, setSearch] = useState('')
  const [entry, setEntry] = useState<PlatformCatalogEntry | null>(null)
  // Tells whether this very Choice is mounted. A sign-in that ends late still refers to the ref of
  // the Choice it began in, not to that of a newer one.
  const isOpen = useRef(false)
  // Sets the ref in the effect instead of starting it at true. React's strict mode runs the
  // cleanup and the effect once more in development, and the ref would otherwise stay false.
  useEffect(() => {
    isOpen.current = true
    return () => {
      isOpen.current = false
    }
  }, [])
  // Shared by both forms. The closing depends on the ref, but the report to the parent doesn't, so
  // a connection isn't lost if the dialog has gone.
  const form = {
    onAdded(connection: PlatformCredential) {
      // If the user has closed the dialog and opened it for another service, it stays open.
      if (isOpen.current) onClose()
      onAdded(connection)
    },
    onBack: () => setEntry(null),
  }
  // Both conditions have to hold. A suite with another primary sign-in gets the general form, and
  // so does the custom stub, which has no isSuite.
  if (entry?.isSuite && entry.primaryAuthType === 'oauth2') return <SuiteSignIn entry={entry} {...form} />
  if (entry) return <NewConnection entry={entry} {...form} />
  return (
    <PlatformList
      catalog={catalog}
      search={search}
      onSearch={setSearch}
      onChoose={setEntry}
      onClose={onClose}
    />
  )
}

interface PlatformListProps {
  catalog: readonly PlatformCatalogEntry[]
  search: string
  /**
   * The list doesn't own the text; it reports each change and gets the new value back as search.
   */
  onSearch(text: string): void
  onChoose(entry: PlatformCatalogEntry): void
  onClose(): void
}

function PlatformList({ catalog, search, onSearch, onChoose, onClose }: PlatformListProps) {
  const panel = useRef<HTMLDivElement>(null)
  useLostFocus(panel)
  // Splits the text into lower-case words. "  Mail API" gives ['mail', 'api']. Without any word,
  // match returns null and the empty list takes its place; every() is true for an empty list, so
  // the whole catalogue is shown.
  const wanted = search.toLowerCase().match(/\S+/g) ?? []
  const found = catalog.filter(({ name, category, description }) => {
    // All words must occur, but in any order and in different fields, and a part of a word is
    // enough: "mail" also finds "email". The spaces between the fields keep a match from running
    // across two of them.
    const about = `${name} ${category} ${description}`.toLowerCase()
    return wanted.every(word => about.includes(word))
  })
  // The custom entry stands outside the filtered list and so remains on offer when nothing
  // matches. The message for an empty result depends on whether there was a search word at all.
  return (
    <div ref={panel} className={styles.dialog}>
      <header className={styles.head}>
        <h2 className={`cut ${styles.title}`}>Add platform connection</h2>
      </header>
      <div className={styles.body}>
        <TextField
          regId="settings.search-30-platforms"
          label="Search platforms"
          placeholder="Search 30+ platforms…"
          data-first-focus
          value={search}
          onChange={event => onSearch(event.target.value)}
        />
        <ul className={`plain ${styles.list}`}>
          <li>
            <Entry
              regId="settings.selected"
              icon="➕"
              name="Add custom platform"
              description="REST API, custom gateway, browser-only, or any other service"
              onClick={() => onChoose(CUSTOM_PLATFORM_STUB)}
            />
          </li>
          {found.map(each => (
            <li key={each.id}>
              <Entry
                regId={`settings.selected-2.${each.id}`}
                {...each}
                tags={[...(each.hasMCP ? ['MCP'] : []), `Track ${each.track}`]}
                onClick={() => onChoose(each)}
              />
            </li>
          ))}
          {found.length === 0 && (
            <li className={`empty ${styles.none}`}>
              {wanted.length > 0 ? 'No match — use "Add custom platform" above' : 'No platforms found'}
            </li>
          )}
        </ul>
      </div>
      <footer className={styles.foot}>
        <RegButton regId="settings.ctrl-2" surface="settings" className="button" onClick={onClose}>
          Cancel
        </RegButton>
      </footer>
    </div>
  )
}

interface EntryProps {
  regId: string
  icon: string
  name: string
  description: string
  /**
   * The list passes the tags of a catalogue entry: hasMCP true and track 'B' give 'MCP' and 'Track
   * B'. The custom entry has none. They also serve as React keys, so they must differ within an
   * entry.
   */
  tags?: readonly string[]
  onClick(): void
}

/**
 * Takes only the fields it draws, although the list spreads whole catalogue entries into it. The
 * description may be cut off, so its full text is repeated as the tooltip.
 */
const Entry = ({ regId, icon, name, description, tags, onClick }: EntryProps) => (
  <RegClickable regId={regId} surface="settings" label={name} className={styles.entry} onClick={onClick}>
    <span aria-hidden="true">{icon}</span>
    <span className={styles.text}>
      <span className="title cut">{name}</span>
      <span className="second cut" title={description}>
        {description}
      </span>
    </span>
    <span className={styles.tags}>
      {tags?.map(tag => (
        <span key={tag} className="badge">
          {tag}
        </span>
      ))}
    </span>
  </RegClickable>
)
