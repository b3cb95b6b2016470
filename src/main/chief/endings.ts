import type { ActionEnding, ChiefActionRecord } from '../../contract/index.ts'

/** What hasn't come to its end must not read as if it had. */
const UNFINISHED: Partial<Record<ActionEnding, readonly [word: string, meaning: string]>> = {
  started: ['STARTED', 'it is under way, not complete'],
  opened: ['OPENED', 'it is on the screen, and nothing was changed'],
  handoff: [
    'LEFT TO THE USER',
    'nothing has changed yet: the last step is theirs, on their screen. Tell them so',
  ],
}

/** As the model and the user read it. */
export const endingInCapitals = ({ status, ending }: Pick<ChiefActionRecord, 'status' | 'ending'>): string =>
  (ending && UNFINISHED[ending]?.[0]) ?? status.toUpperCase()

/** What the model has to know of an action that hasn't come to its end. */
export const meaningOf = (ending: ActionEnding): string | undefined => UNFINISHED[ending]?.[1]
