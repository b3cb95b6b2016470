import { isDiskFull } from './diskFull.ts'

const RETRY_MS = 5000

/** What couldn't be written, by what it is. */
const waiting = new Map<string, () => void>()
let timer: ReturnType<typeof setTimeout> | undefined

/**
 * Writes at once or, while the disk is full, as soon as there is room: for what can't be had again. It takes the place
 * of an earlier write of the same name that still waits. Answers whether it is written.
 */
export function writeWhenRoom(name: string, write: () => void): boolean {
  const hasWaited = waiting.delete(name)
  try {
    write()
    return true
  } catch (error) {
    if (!isDiskFull(error)) throw error
    if (!hasWaited) console.warn(`[Storage] The disk is full, so this waits: ${name}`)
    waiting.set(name, write)
    timer ??= setTimeout(writeWaiting, RETRY_MS).unref()
    return false
  }
}

/** Tries all of it again now. */
export function writeWaiting(): void {
  clearTimeout(timer)
  timer = undefined
  for (const [name, write] of [...waiting]) {
    try {
      writeWhenRoom(name, write)
    } catch (error) {
      console.error(`[Storage] This could not be written: ${name}`, error)
    }
  }
}
