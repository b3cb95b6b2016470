import { isAsking } from '../../../shared/index.ts'
import { sleep } from '../sleep.ts'
import { createValue } from '../value.ts'

/** Whether the page is being read as text. Long lists then show all their rows, and are `aria-busy` until they do. */
export const isBeingRead = createValue(false)

/** More isn't waited for: a provider's figures, say, can take half a minute. */
const PATIENCE_MS = 4000
const LOOK_AGAIN_MS = 25

/** Answers what is read of the page once it shows all that belongs to it, and nothing is coming any more. */
export async function readWhole<T>(isComing: () => boolean, read: () => T): Promise<T> {
  const end = performance.now() + PATIENCE_MS
  isBeingRead.set(true)
  try {
    // What has come is drawn by the second look.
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
