import { withoutActions } from './action.ts'
import { withoutTagFragment } from './display.ts'
import { type Screened, scrubFabricatedBlocks } from './fabricated.ts'

/** A reply without calls of any kind, whole or cut off: what is left is said to the user. */
export function screenReply(reply: string): Screened {
  const { text, stripped } = scrubFabricatedBlocks(reply)
  return { text: withoutTagFragment(withoutActions(text)), stripped }
}
