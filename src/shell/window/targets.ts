import type { Session } from '../browser/connection.ts'

const closings = new Map<string, () => void>()
const awaited = new Map<string, (targetId: string) => void>()

/** Calls back when a page is closed, which its own script or the button of its window can also do. */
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
    // The page has opened this window itself. The application was asked about that, and opens one of its own if it
    // allows it.
    if (openerId && closings.has(openerId)) void browser.send('Target.closeTarget', { targetId })
  })
  browser.on('Target.targetDestroyed', ({ targetId }) => {
    closings.get(targetId)?.()
    closings.delete(targetId)
  })
  void browser.send('Target.setDiscoverTargets', { discover: true })
}
