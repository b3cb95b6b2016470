import type { IpcMainEvent, IpcMainInvokeEvent, WebContents } from 'electron'

const admitted = new WeakSet<WebContents>()

/** Admits a page that the application has opened itself. Messages from all other pages are ignored. */
export function admitPage(page: WebContents): void {
  admitted.add(page)
}

/**
 * Whether a message comes from the main frame of an admitted page. Frames inside it can hold anything, and aren't
 * heard.
 */
export function isOwnPage(event: IpcMainEvent | IpcMainInvokeEvent): boolean {
  return admitted.has(event.sender) && event.senderFrame?.parent === null
}

/** Whether a page may be told anything. Pages from elsewhere may not. */
export const isAdmitted = (page: WebContents): boolean => admitted.has(page)
