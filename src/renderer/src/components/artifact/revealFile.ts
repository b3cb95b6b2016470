/** Shows a file in the system's file manager. Click handlers should return the promise, since it can reject. */
export async function revealFile(path: string): Promise<void> {
  if (await window.tavik.workspaceFs.openInFinder(path)) return
  throw new Error('The file is no longer where the task left it.')
}
