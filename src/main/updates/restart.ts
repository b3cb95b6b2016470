import { app } from 'electron'

/** Leaves the page time to receive its answer. */
const DELAY_MS = 250

let install: (() => void) | undefined
let restart: NodeJS.Timeout | undefined

/** From now on, a restart is one into the new version. */
export function stageUpdate(quitAndInstall: () => void): void {
  install = quitAndInstall
}

/** Ends the application and starts it again: into the new version if there is one, which would be replaced beside it. */
export function restartApp(): void {
  // Two restarts would start two applications.
  clearTimeout(restart)
  restart = setTimeout(() => {
    if (install) return install()
    app.relaunch()
    app.quit()
  }, DELAY_MS)
}
