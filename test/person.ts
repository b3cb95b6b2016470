import type { ChildProcess } from 'node:child_process'
import type { WindowState } from './inside.ts'
import { scripted } from './scripted.ts'

/** Something that the application has shown to its user: a question such as a file dialog, or only a message. */
export interface Notice {
  readonly kind: string
  readonly details: unknown
}

/** Lets the test answer and act in place of the user. */
export interface Person {
  /** All questions and messages until now, in their order. */
  readonly notices: readonly Notice[]
  /**
   * Sets the answer to the next question of this kind. A promise is waited for, and a function is called when the
   * question is asked. Questions without an answer count as dismissed.
   */
  answer(question: string, value: unknown): void
  /** Shows the next question of this kind in its own window, where the test answers it as a user would. */
  see(question: string): void
  /** Does something that only a user can do, such as pressing a shortcut. */
  act(name: string, details?: unknown): void
  /** The state of all windows, including hidden ones. */
  look(): Promise<WindowState[]>
  /** Whether a click at this point would reach a window of the application. */
  isOver(x: number, y: number): Promise<boolean>
}

type Message =
  | { readonly ask: string; readonly id: number; readonly details: unknown }
  | { readonly tell: string; readonly details: unknown }
  | { readonly look: number; readonly windows: WindowState[] }

/** Stands in the list of answers for a question that is shown in its window. */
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
  const look = () =>
    new Promise<WindowState[]>(resolve => application.send({ look: looks.push(resolve) - 1 }))
  return {
    notices,
    answer,
    see: question => answer(question, SEEN),
    act: (act, details) => void application.send({ act, details }),
    look,
    isOver: async (x, y) =>
      (await look()).some(
        ({ isSeen, takesClicks, bounds: { x: left, y: top, width, height } }) =>
          isSeen && takesClicks && x >= left && x < left + width && y >= top && y < top + height,
      ),
  }
}
