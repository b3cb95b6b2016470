import { app, dialog } from 'electron'

/** Tells the user why the application can't go on, and ends it: the next start must not find it in its way. */
export function endWithMessage(title: string, sentence: string): void {
  dialog.showErrorBox(title, sentence)
  app.exit(1)
}
