import type { ChildProcess } from 'node:child_process'
import type { WindowState } from './inside.ts'
import { scripted } from './scripted.ts'

/** What the application put before its user: a question such as a file dialog, or something just to be read. */
export interface Notice {
  readonly kind: string
  readonly details: unknown
}

/** The test in the place of the person before the screen. */
export interface Person {
  /** Everything asked and told so far, in order. */
  readonly notices: readonly Notice[]
  /**
   * Answers the next question of this kind, with a promise as late as it comes true, with a function by what it answers
   * once asked. What nobody answers counts as dismissed.
   */
  answer(question: string, value: unknown): void
  /** Leaves the next question of this kind to its own window, which the test then uses as a person does. */
  see(question: string): void
  /** Does what only a person can do, such as pressing a shortcut. */
  act(name: string, details?: unknown): void
  /** Looks at the windows, hidden ones included. */
  look(): Promise<WindowState[]>
}

type Message =
  | { readonly ask: string; readonly id: number; readonly details: unknown }
  | { readonly tell: string; readonly details: unknown }
  | { readonly look: number; readonly windows: WindowState[] }

/** In the place of an answer. */
const SEEN = Symbol('seen')

export function personAt(application: ChildProcess): Person {
  const notices: Notice[] = []
  const answers = scripted<{ readonly question: string; readonly value: unknown }>()
  const looks: ((windows: WindowState[]) => void)[] = []
  application.on('message', async (message: Message) => {
    if ('look' in message) {
      looks[message.look]?.(message.windows)
    } else if ('tell' in message) {
      notices.push({ kind: message.tell, details: message.details })
    } else if ('ask' in message) {
      notices.push({ kind: message.ask, details: message.details })
      const index = answers.findIndex(({ question }) => question === message.ask)
      const prepared = index < 0 ? undefined : answers.splice(index, 1)[0]?.value
      const value = await (typeof prepared === 'function' ? prepared() : prepared)
      const answer = value === SEEN ? { show: true } : { value }
      if (application.connected) application.send({ answer: message.id, ...answer })
    }
  })
  const answer = (question: string, value: unknown) => void answers.push({ question, value })
  return {
    notices,
    answer,
    see: question => answer(question, SEEN),
    act: (act, details) => void application.send({ act, details }),
    look: () => new Promise(resolve => application.send({ look: looks.push(resolve) - 1 })),
  }
}
