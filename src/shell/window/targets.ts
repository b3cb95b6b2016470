import type { Session } from '../browser/connection.ts'

const closings = new Map<string, () => void>()
const awaited = new Map<string, (targetId: string) => void>()

/** A page may also go by its own script, or by its window's own button. */
export function whenClosed(targetId: string, listener: () => void): void {
  closings.set(targetId, listener)
}

/** Resolves with the window that opens at this address. */
export function whenOpened(address: string): Promise<string> {
  return new Promise(resolve => awaited.set(address, resolve))
}

export function followTargets(browser: Session): void {
  browser.on('Target.targetCreated', ({ targetInfo: { targetId, url, openerId } }) => {
    awaited.get(url)?.(targetId)
    awaited.delete(url)
    // The application has been asked whether the page may open a window, and opens one of its own then.
    if (openerId && closings.has(openerId)) void browser.send('Target.closeTarget', { targetId })
  })
  browser.on('Target.targetDestroyed', ({ targetId }) => {
    closings.get(targetId)?.()
    closings.delete(targetId)
  })
  void browser.send('Target.setDiscoverTargets', { discover: true })
}
