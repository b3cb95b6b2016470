import { app } from 'electron'

/** The restart waits for so long, so that the page still gets its answer. */
const DELAY_MS = 250

let install: (() => void) | undefined
let restart: NodeJS.Timeout | undefined

/** From now on, a restart installs the new version. */
export function stageUpdate(quitAndInstall: () => void): void {
  install = quitAndInstall
}

/**
 * Ends the application and starts it again. If there is a new version, the updater has to do that, or the old one would
 * run while it is replaced.
 */
export function restartApp(): void {
  // A second request replaces the first, or the application would start twice.
  clearTimeout(restart)
  restart = setTimeout(() => {
    if (install) return install()
    app.relaunch()
    app.quit()
  }, DELAY_MS)
}
