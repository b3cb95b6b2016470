import { setTimeout as sleep } from 'node:timers/promises'

const LONGEST_MS = 2000
const WAIT_MS = 25

/**
 * Renames or removes. On Windows, a virus scanner or the search indexer has every new file open for a moment, in which
 * the system refuses both.
 */
export function patiently<T>(act: () => T): T {
  for (const end = Date.now() + LONGEST_MS; ; wait()) {
    try {
      return act()
    } catch (error) {
      if (!isPassing(error) || Date.now() > end) throw error
    }
  }
}

/** The same for what may take a while. The windows can be used meanwhile. */
export async function withPatience<T>(act: () => Promise<T>): Promise<T> {
  for (const end = Date.now() + LONGEST_MS; ; await sleep(WAIT_MS)) {
    try {
      return await act()
    } catch (error) {
      if (!isPassing(error) || Date.now() > end) throw error
    }
  }
}

const isPassing = (error: unknown) =>
  process.platform === 'win32' &&
  ['EPERM', 'EACCES', 'EBUSY'].includes(String((error as NodeJS.ErrnoException).code))

const wait = () => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, WAIT_MS)
