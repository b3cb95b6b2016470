import { EventEmitter } from 'node:events'

/**
 * What a person would answer or do. A process that started the shell with a channel stands in for the
 * person: it answers `{ ask, id, details }` with `{ answer: id, value }`, or with `{ answer: id, show: true }` when the
 * question's own window is wanted, and acts with `{ act, details }`.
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

if (process.channel) {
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

export const hasPerson = (): boolean => process.connected === true

/** The answer of whoever stands in for the person, else what comes of showing them the question. */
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

/** Shows the person something that needs no answer. */
export function tell(what: string, details: unknown): void {
  if (hasPerson()) process.send?.({ tell: what, details })
}

export function onAct<Details>(act: string, listener: (details: Details) => void): void {
  acts.on(act, listener)
}
