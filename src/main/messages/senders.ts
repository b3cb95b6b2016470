import type { IpcMainEvent, IpcMainInvokeEvent, WebContents } from 'electron'

const admitted = new WeakSet<WebContents>()

/** Messages count only from pages that the application opened itself, with a bridge. */
export function admitPage(page: WebContents): void {
  admitted.add(page)
}

/** True for the main frame of an admitted page: a frame inside it speaks for nobody. */
export function isOwnPage(event: IpcMainEvent | IpcMainInvokeEvent): boolean {
  return admitted.has(event.sender) && event.senderFrame?.parent === null
}

/** Pages from elsewhere are told nothing. */
export const isAdmitted = (page: WebContents): boolean => admitted.has(page)
