import { EventEmitter } from 'node:events'

/**
 * What a person would answer or do. A process that started the shell with a channel stands in for the
 * person: it answers `{ ask, id, details }` with `{ answer: id, value }`, and acts with `{ act, details }`.
 * Without a channel every question counts as dismissed.
 */
const acts = new EventEmitter()
const questions = new Map<number, (value: unknown) => void>()
let asked = 0

type Message = { answer?: number; value?: unknown; act?: string; details?: unknown } | null

if (process.channel) {
  process.on('message', (message: Message) => {
    if (typeof message?.answer === 'number') {
      questions.get(message.answer)?.(message.value)
      questions.delete(message.answer)
    } else if (typeof message?.act === 'string') {
      acts.emit(message.act, message.details)
    }
  })
  process.channel.unref()
}

export const hasPerson = (): boolean => process.connected === true

/** The answer, or the dismissed one when nobody is there to give any. */
export function ask<Answer>(question: string, details: unknown, dismissed: Answer): Promise<Answer> {
  if (!hasPerson()) return Promise.resolve(dismissed)
  return new Promise(resolve => {
    const id = ++asked
    const dismiss = () => resolve(dismissed)
    questions.set(id, value => {
      process.off('disconnect', dismiss)
      resolve((value ?? dismissed) as Answer)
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
