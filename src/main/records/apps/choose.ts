/*
 * Lets the user pick an application bundle in a file dialog, either to link an entry of the
 * library or to register one by hand. Both ways share the same dialog, answer null when it is
 * cancelled, and read name and identifier from the chosen bundle. Linking also compares the choice
 * with the wanted entry and offers another try if they differ.
 */
import { dialog, type OpenDialogOptions } from 'electron'
import type { LocatedApp, ManualAppEntry } from '../../../contract/index.ts'
import { askUser } from '../../frame/window/index.ts'
import { readBundle } from './bundle.ts'
import { APP_LIBRARY } from './library.ts'
import { canBe } from './match.ts'

/** The user shows where an application of the library is. */
export async function locateApp(expectedBundleId?: string): Promise<LocatedApp | null> {
  const wanted = APP_LIBRARY.find(entry => entry.bundleId === expectedBundleId)
  console.log('[Apps] Locating', wanted?.name ?? 'an application outside the library')
  const path = await chooseApp({
    title: 'Locate Application',
    message: 'Browse to the .app file to link it',
  })
  if (!path) return null
  const { name, bundleId } = await readBundle(path)
  // If the identifier isn't in the library, whatever was chosen is accepted. Otherwise another
  // edition passes too: for an entry “Foo”, a bundle “Foo Beta” fits unless the library matches it
  // to a different entry.
  if (!wanted || canBe(wanted, bundleId, name)) return { appName: name, bundleId, path }
  return (await wantsAnother(name, wanted.name)) ? locateApp(expectedBundleId) : null
}

async function wantsAnother(chosen: string, wanted: string): Promise<boolean> {
  const { response } = await askUser({
    type: 'warning',
    message: `${chosen} is not ${wanted}.`,
    detail: `Choose ${wanted}, or cancel and add ${chosen} with “+ Register app”.`,
    buttons: ['Choose again', 'Cancel'],
    defaultId: 0,
    cancelId: 1,
  })
  // Closing the box without a button counts as Cancel, index 1, so it ends the search.
  return response === 0
}

/** The user adds an application that the library doesn't know. */
export async function registerApp(): Promise<ManualAppEntry | { error: string } | null> {
  const path = await chooseApp({ title: 'Select Application to Register' })
  if (!path) return null
  if (!path.endsWith('.app')) return { error: 'Not a .app bundle' }
  const { name, bundleId } = await readBundle(path)
  // A bundle without an identifier gets one made from its name: “My App 2” becomes
  // custom.my.app.2.
  return {
    name,
    bundleId: bundleId || `custom.${name.toLowerCase().replace(/[^a-z0-9]/g, '.')}`,
    path,
    icon: '📱',
    category: 'custom',
    description: `Manually registered: ${name}`,
    capabilities: {
      read: ['read application content', 'observe application state'],
      partial: ['interact with specific UI elements'],
      full: ['complete application control'],
    },
    isCustom: true,
  }
}

async function chooseApp(texts: Pick<OpenDialogOptions, 'title' | 'message'>): Promise<string | undefined> {
  const { canceled, filePaths } = await dialog.showOpenDialog({
    ...texts,
    defaultPath: '/Applications',
    properties: ['openFile'],
    filters: [{ name: 'Applications', extensions: ['app'] }],
  })
  return canceled ? undefined : filePaths[0]
}
