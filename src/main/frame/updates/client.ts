/** The parts of the update library that are used. */
export interface UpdateClient {
  autoDownload: boolean
  autoInstallOnAppQuit: boolean
  setFeedURL(location: string): void
  checkForUpdates(): Promise<unknown>
  downloadUpdate(): Promise<unknown>
  quitAndInstall(): void
  on(event: 'error', listener: (error: Error) => void): unknown
  on(event: 'update-available' | 'update-downloaded', listener: (update: FoundUpdate) => void): unknown
}

export interface FoundUpdate {
  readonly version: string
  readonly files: readonly { readonly size?: number }[]
}

/**
 * Loads the update library. It fails outside an installed application, so this is done only where there can be updates.
 */
export async function loadUpdateClient(): Promise<UpdateClient> {
  const { default: library } = await import('electron-updater')
  return library.autoUpdater
}
