import { useEffect, useRef, useState } from 'react'
import type { AppLibraryEntry, AppPermission, InstalledApp } from '../../../../contract/index.ts'
import { messageOf, useAction } from '../../../shared/index.ts'
import { libraryPermission, permitLocated, permitRegistered } from './permissions.ts'
import type { AgentWizardState, Change } from './record.ts'

export type Applications = ReturnType<typeof useApplications>

interface Options {
  /** Whether the step with the applications is open. */
  shown: boolean
  record: AgentWizardState
  change: Change
}

/** The applications that an agent can be allowed to use. They are searched when their step is first shown. */
export function useApplications({ shown, record, change }: Options) {
  const [library, setLibrary] = useState<readonly AppLibraryEntry[]>([])
  const [installed, setInstalled] = useState<readonly InstalledApp[]>([])
  const asked = useRef<Promise<readonly AppLibraryEntry[]>>(undefined)

  const scan = useAction(async () => {
    asked.current = window.tavik.apps.library()
    const [found, known] = await Promise.all([window.tavik.apps.scan(), asked.current])
    setInstalled(found)
    setLibrary(known)
    change(last => ({ appPermissions: orNone(last.appPermissions, known) }))
  })
  const wanted = shown && library.length === 0
  const { run } = scan
  useEffect(() => {
    if (wanted) void run()
  }, [wanted, run])

  /** Lets the user show where an application is that wasn't found. */
  async function locate(app: AppLibraryEntry) {
    try {
      const found = await window.tavik.apps.locate(app.bundleId)
      if (!found) return
      change(last => ({ appPermissions: permitLocated(last.appPermissions, app, found.bundleId) }))
      const { appName: name, bundleId, path } = found
      setInstalled(last => [...last, { name, bundleId, path, libraryMatch: app }])
    } catch (error) {
      console.error('[UI] Locate app error:', messageOf(error))
    }
  }

  const register = useAction(async () => {
    const app = await window.tavik.apps.registerManual().catch(error => {
      console.error('[UI] Register app error:', messageOf(error))
      throw new Error(`Error: ${messageOf(error)}`)
    })
    if (!app) return
    if ('error' in app) return { ok: false, error: `Could not register app: ${app.error}` }
    const listed = [...record.appPermissions, ...library.map(installedAs)]
    if (listed.some(entry => entry?.bundleId === app.bundleId)) {
      return { ok: false, error: `${app.name} is already in the list. Choose its access there.` }
    }
    change(last => ({ appPermissions: permitRegistered(last.appPermissions, app) }))
  })

  /** The application on this computer. Its identifier can differ from that in the library. */
  const installedAs = (app: AppLibraryEntry) =>
    installed.find(({ bundleId }) => bundleId === app.bundleId) ??
    installed.find(({ libraryMatch }) => libraryMatch?.id === app.id)

  /**
   * The permission with the identifier that the application has on this computer, since that is asked for when the
   * agent wants to use it.
   */
  function asInstalled(entry: AppPermission): AppPermission {
    const app = library.find(({ id, bundleId }) => id === entry.appId && bundleId === entry.bundleId)
    const bundleId = app && installedAs(app)?.bundleId
    return bundleId && entry.accessLevel !== 'none' ? { ...entry, bundleId } : entry
  }

  return {
    library,
    scan,
    isInstalled: (app: AppLibraryEntry) => installedAs(app) !== undefined,
    locate,
    register,
    /** The permissions to store. It waits for the search, so that a quick save gives the same result as a later one. */
    async permissions(): Promise<readonly AppPermission[]> {
      const known = await asked.current?.catch(() => [])
      return orNone(record.appPermissions, known ?? []).map(asInstalled)
    },
  }
}

/** If an agent has no permission yet, it gets one without access for each application. */
const orNone = (entries: readonly AppPermission[], library: readonly AppLibraryEntry[]) =>
  entries.length > 0 ? entries : library.map(app => libraryPermission(app, 'none'))
