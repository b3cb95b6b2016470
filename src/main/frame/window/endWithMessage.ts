import { app, dialog } from 'electron'

/** Tells the user why the application can't go on, and ends it. If it stayed, the next start would find it running. */
export function endWithMessage(title: string, sentence: string): void {
  dialog.showErrorBox(title, sentence)
  app.exit(1)
}
