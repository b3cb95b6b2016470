import type { ChiefActionRecord } from '../../../contract/index.ts'
import { endingInCapitals } from '../endings.ts'
import { asksBack, type Wish } from '../wish/index.ts'

const NOTHING_DONE = 'Nothing was done beyond this answer.'
const NOTHING_CHANGED = 'Nothing was changed.'
const CONTROL_OFF = 'Nothing was done: in-app control is off. You can turn it on in Settings → Governance.'
const ONLY_TALK = 'I only answer during a meeting. Ask me in the chat to do something.'

interface Asked {
  readonly wish: Wish
  readonly actions: readonly ChiefActionRecord[]
  readonly inAppControl: boolean
  readonly isOnlyTalk: boolean | undefined
}

const ENOUGH_SAID: readonly Wish[] = ['words', 'question', 'greeting']

/** Whether the user has asked for something that hasn't been done, whatever the reply says of it. */
export function isOwed({ wish, actions }: Pick<Asked, 'wish' | 'actions'>, reply: string): boolean {
  if (ENOUGH_SAID.includes(wish) || actions.some(({ deed }) => deed)) return false
  return !(wish === 'look' && actions.some(({ status }) => status === 'done')) && !asksBack(reply)
}

/** What the user then reads below the reply. */
export function nothingDone({ actions, inAppControl, isOnlyTalk }: Omit<Asked, 'wish'>): string {
  if (isOnlyTalk) return ONLY_TALK
  if (!inAppControl) return CONTROL_OFF
  return actions.some(({ ending }) => ending === 'opened') ? NOTHING_CHANGED : NOTHING_DONE
}

/** The same line as it is read aloud, with all that was done. */
export const aloud = (actions: readonly ChiefActionRecord[], undone = ''): string =>
  actions
    .flatMap(action => (action.deed ? `${action.deed} – ${endingInCapitals(action).toLowerCase()}.` : []))
    .concat(undone)
    .join(' ')
    .trim()
