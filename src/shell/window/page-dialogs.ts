import type { Session } from '../browser/connection.ts'
import { headless } from '../browser/start.ts'
import { ask, hasPerson } from '../person.ts'

/** A page stands still until its alert, confirm or prompt is answered. */
export function answerPageDialogs(session: Session, mayClose: () => boolean): void {
  session.on('Page.javascriptDialogOpening', async ({ type, message, defaultPrompt }) => {
    // On a display the browser shows it.
    if (type !== 'beforeunload' && !headless && !hasPerson()) return
    const answer =
      type === 'beforeunload'
        ? mayClose()
        : await ask(`page.${type}`, { message, defaultPrompt }, type === 'alert')
    const promptText = typeof answer === 'string' ? answer : undefined
    void session.send('Page.handleJavaScriptDialog', { accept: answer !== false, promptText })
  })
}

/** As if there were none: the page goes on at once. */
export function dismissPageDialogs(session: Session): void {
  session.on('Page.javascriptDialogOpening', ({ type }) => {
    void session.send('Page.handleJavaScriptDialog', { accept: type === 'beforeunload' })
  })
}
