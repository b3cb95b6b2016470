import type { Session } from '../browser/connection.ts'
import { headless } from '../browser/start.ts'
import { ask, hasPerson } from '../person.ts'

/** Answers a page's alert, confirm or prompt. The page stands still until then. */
export function answerPageDialogs(session: Session, mayClose: () => boolean): void {
  session.on('Page.javascriptDialogOpening', async ({ type, message, defaultPrompt }) => {
    // If there is a display, the browser shows the question there.
    if (type !== 'beforeunload' && !headless && !hasPerson()) return
    const answer =
      type === 'beforeunload'
        ? mayClose()
        : await ask(`page.${type}`, { message, defaultPrompt }, type === 'alert')
    const promptText = typeof answer === 'string' ? answer : undefined
    void session.send('Page.handleJavaScriptDialog', { accept: answer !== false, promptText })
  })
}

/** Closes a page's questions at once, so that it goes on as if there were none. */
export function dismissPageDialogs(session: Session): void {
  session.on('Page.javascriptDialogOpening', ({ type }) => {
    void session.send('Page.handleJavaScriptDialog', { accept: type === 'beforeunload' })
  })
}
