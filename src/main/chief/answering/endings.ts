import type { ActionEnding, ChiefActionRecord } from '../../../contract/index.ts'

/** Words for actions that aren't finished. They must not read as if they were. */
const UNFINISHED: Partial<Record<ActionEnding, readonly [word: string, meaning: string]>> = {
  started: ['STARTED', 'it is under way, not complete'],
  opened: ['OPENED', 'it is on the screen, and nothing was changed'],
  interrupted: ['INTERRUPTED', 'the application was closed in the middle of it, so it may have been done'],
  handoff: [
    'LEFT TO THE USER',
    'nothing has changed yet: the last step is theirs, on their screen. Tell them so',
  ],
}

/** How an action has ended, in capitals. Both the model and the user read it. */
export const endingInCapitals = ({ status, ending }: Pick<ChiefActionRecord, 'status' | 'ending'>): string =>
  (ending && UNFINISHED[ending]?.[0]) ?? status.toUpperCase()

/** What the model has to know of an action that hasn't come to its end. */
export const meaningOf = (ending: ActionEnding): string | undefined => UNFINISHED[ending]?.[1]
