import type { ChiefActionRecord, ChiefEvent, ChiefMessage } from '../../../contract/index.ts'
import { endingInCapitals } from '../endings.ts'
import { asksBack, type Wish } from '../wish/index.ts'

const NOTHING_DONE = 'Nothing was done beyond this answer.'
const NOTHING_CHANGED = 'Nothing was changed.'
const CONTROL_OFF = 'Nothing was done: in-app control is off. You can turn it on in Settings → Governance.'
const ONLY_TALK = 'I only answer during a meeting. Ask me in the chat to do something.'

interface Asked {
  readonly wish: Wish
  /** The user only lets it go on from what they were told last. */
  readonly isGoingOn: boolean
  readonly actions: readonly ChiefActionRecord[]
  readonly inAppControl: boolean
  readonly isOnlyTalk: boolean | undefined
}

const ENOUGH_SAID: readonly Wish[] = ['words', 'question', 'greeting']

const TOLD: readonly (ChiefEvent['type'] | undefined)[] = ['approved', 'taskEnded', 'cutOff']

/** “Go on”, as the button says it, after an approved action, a task or half an answer: what came of that stands there. */
export const goesOn = (message: string, last: ChiefMessage | undefined): boolean =>
  /^go on\W*$/i.test(message) && TOLD.includes(last?.event?.type)

/** Whether the user has asked for something that hasn't been done, whatever the reply says of it. */
export function isOwed(
  { wish, isGoingOn, actions }: Pick<Asked, 'wish' | 'isGoingOn' | 'actions'>,
  reply: string,
): boolean {
  if (isGoingOn || ENOUGH_SAID.includes(wish) || actions.some(({ deed }) => deed)) return false
  return !(wish === 'look' && actions.some(({ status }) => status === 'done')) && !asksBack(reply)
}

/** What the user then reads below the reply. */
export function nothingDone({
  actions,
  inAppControl,
  isOnlyTalk,
}: Omit<Asked, 'wish' | 'isGoingOn'>): string {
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
