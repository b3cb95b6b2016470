import { DatabaseFailure } from './databaseFailure.ts'
import { isDiskFull } from './diskFull.ts'

const RETRY_MS = 5000

/** The writes that wait, by their names. */
const waiting = new Map<string, () => void>()
let timer: ReturnType<typeof setTimeout> | undefined

/**
 * Writes at once or, while the disk is full or another program holds the database, as soon as that is over: for what
 * can't be had again. It takes the place of an earlier write of the same name that still waits. Answers whether it is
 * written.
 */
export function writeWhenRoom(name: string, write: () => void): boolean {
  const hasWaited = waiting.delete(name)
  try {
    write()
    return true
  } catch (error) {
    if (!isPassing(error)) throw error
    if (!hasWaited) console.warn(`[Storage] This waits until it can be written: ${name}.`, error)
    waiting.set(name, write)
    timer ??= setTimeout(writeWaiting, RETRY_MS).unref()
    return false
  }
}

const isPassing = (error: unknown) =>
  isDiskFull(error) || (error instanceof DatabaseFailure && error.fault === 'held')

export const isWriteWaiting = (): boolean => waiting.size > 0

/** Tries all of it again now. */
export function writeWaiting(): void {
  clearTimeout(timer)
  timer = undefined
  for (const [name, write] of [...waiting]) {
    // A write before it may have put something newer in its place.
    if (waiting.get(name) !== write) continue
    try {
      writeWhenRoom(name, write)
    } catch (error) {
      console.error(`[Storage] This could not be written: ${name}`, error)
    }
  }
}
