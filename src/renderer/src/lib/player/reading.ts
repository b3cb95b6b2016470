import { isAsking } from '../../../shared/index.ts'
import { sleep } from '../sleep.ts'
import { createValue } from '../value.ts'

/**
 * Whether the chief is reading the page's text. Long lists then show all their rows, and are `aria-busy` until they do.
 */
export const isBeingRead = createValue(false)

/** How long to wait for missing data. A provider's figures, for example, can take half a minute. */
const PATIENCE_MS = 4000
const LOOK_AGAIN_MS = 25

/** Reads the page once it shows everything that belongs to it. */
export async function readWhole<T>(isComing: () => boolean, read: () => T): Promise<T> {
  const end = performance.now() + PATIENCE_MS
  isBeingRead.set(true)
  try {
    // Two looks in a row, since data that has just arrived is only drawn by the second.
    for (
      let quiet = 0;
      quiet < 2 && performance.now() < end;
      quiet = isAsking() || isComing() ? 0 : quiet + 1
    ) {
      await sleep(LOOK_AGAIN_MS)
    }
    return read()
  } finally {
    isBeingRead.set(false)
  }
}
