import type { ChildProcess } from 'node:child_process'

type Reply = { readonly call: number; readonly result?: unknown; readonly error?: string }

/**
 * Calls a function that a subsystem exports, such as `call('tasks', 'getTask', id)`. Its result is passed on as JSON.
 */
export type CallInside = (subsystem: string, name: string, ...args: readonly unknown[]) => Promise<unknown>

export function callsInto(application: ChildProcess): CallInside {
  const waiting: ((reply: Reply) => void)[] = []
  application.on('message', (message: Partial<Reply>) => {
    if (message.call !== undefined) waiting[message.call]?.(message as Reply)
  })
  return async (subsystem, name, ...args) => {
    const { result, error } = await new Promise<Reply>(resolve => {
      application.send({ call: waiting.push(resolve) - 1, subsystem, name, args })
    })
    if (error) throw new Error(error)
    return result
  }
}
