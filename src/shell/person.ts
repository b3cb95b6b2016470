import { EventEmitter } from 'node:events'

/**
 * Lets a process stand in for the person at the computer, for tests. It has to start the shell with a channel. It gets
 * questions as `{ ask, id, details }`, and answers `{ answer: id, value }`, or `{ answer: id, show: true }` if the
 * question's own window should be shown. It acts with `{ act, details }`.
 */
const acts = new EventEmitter()
const questions = new Map<number, (answer: Message) => void>()
let asked = 0

interface Message {
  answer?: number
  value?: unknown
  show?: boolean
  act?: string
  details?: unknown
}

let isHeard = false

/** Called by the application. In a unit's test, the process's channel is the test runner's. */
export function hearPerson(): void {
  if (!process.channel) return
  isHeard = true
  process.on('message', (message: Message | null) => {
    if (typeof message?.answer === 'number') {
      questions.get(message.answer)?.(message)
      questions.delete(message.answer)
    } else if (typeof message?.act === 'string') {
      acts.emit(message.act, message.details)
    }
  })
  process.channel.unref()
}

export const hasPerson = (): boolean => isHeard && process.connected === true

/** Asks whoever stands in for the person. If there is nobody, the question is shown. */
export function ask<Answer>(
  question: string,
  details: unknown,
  dismissed: Answer,
  show: () => Promise<Answer> = async () => dismissed,
): Promise<Answer> {
  if (!hasPerson()) return show()
  return new Promise(resolve => {
    const id = ++asked
    const dismiss = () => resolve(dismissed)
    questions.set(id, answer => {
      process.off('disconnect', dismiss)
      resolve(answer.show ? show() : ((answer.value ?? dismissed) as Answer))
    })
    process.once('disconnect', dismiss)
    process.send?.({ ask: question, id, details })
  })
}

/** Tells the person something that needs no answer. */
export function tell(what: string, details: unknown): void {
  if (hasPerson()) process.send?.({ tell: what, details })
}

export function onAct<Details>(act: string, listener: (details: Details) => void): void {
  acts.on(act, listener)
}

/** Does in a unit's test what a person does. */
export const act = (name: string, details?: unknown): boolean => acts.emit(name, details)
