/*
 * Turns three kinds of browser event into one form of console message and hands each to a single
 * listener.
 */
import type { WebContentsConsoleMessageEventParams } from 'electron'
import type { Session } from '../browser/connection.ts'
import { fromPageAddress } from '../pages.ts'

type Message = Omit<WebContentsConsoleMessageEventParams, 'frame'>

const levels: Readonly<Record<string, Message['level']>> = {
  debug: 'debug',
  verbose: 'debug',
  warning: 'warning',
  error: 'error',
  assert: 'error',
}

/** Reports everything on a page's console: its messages, uncaught errors, and the browser's own remarks. */
export function reportConsole(session: Session, listener: (message: Message) => void): void {
  // A level that isn't in the table, such as `log`, becomes `info`. Without a known place, the
  // line is 0 and the source empty.
  const report = (level: string, message: string, line = 0, source = '') =>
    listener({ level: levels[level] ?? 'info', message, lineNumber: line, sourceId: fromPageAddress(source) })

  session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    const place = stackTrace?.callFrames[0]
    const message = args.map(arg =>
      String(arg.value ?? arg.description ?? arg.unserializableValue ?? arg.type),
    )
    report(type, message.join(' '), place && place.lineNumber + 1, place?.url)
  })
  session.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception, lineNumber, url } }) => {
    // An error's description goes on with its stack, so only the first line is kept. A thrown
    // string has no description and is reported by its value.
    const error = exception?.description?.split('\n')[0] ?? exception?.value ?? ''
    report('error', `${text} ${error}`.trim(), lineNumber + 1, url)
  })
  session.on('Log.entryAdded', ({ entry: { level, text, lineNumber, url } }) =>
    report(level, text, lineNumber, url),
  )
}
