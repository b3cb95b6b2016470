/** What the updater needs of its client. */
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

/** Loaded only where there is something to update: the client fails outside an installed application. */
export async function loadUpdateClient(): Promise<UpdateClient> {
  const { default: library } = await import('electron-updater')
  return library.autoUpdater
}
