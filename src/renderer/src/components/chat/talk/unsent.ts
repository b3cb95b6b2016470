/** What the browser keeps for the next start: where the user was, and what they had written and not yet sent. */
interface Kept {
  readonly shown: string | null
  /** By conversation. */
  readonly unsent: Readonly<Record<string, string>>
}

let kept: Kept = { shown: null, unsent: {} }
/** Undefined until it is known whose conversations these are: every workspace has its own. */
let place: string | undefined

export function recallUnsent(workspace: string): Kept {
  place = `tavik:chat:${workspace}`
  const stored = localStorage.getItem(place)
  if (stored) kept = JSON.parse(stored)
  return kept
}

export function keepUnsent(id: string, text: string): void {
  const { [id]: before = '', ...others } = kept.unsent
  if (text !== before) keep({ unsent: text ? { ...others, [id]: text } : others })
}

export const keepShown = (shown: string): void => keep({ shown })

function keep(change: Partial<Kept>): void {
  kept = { ...kept, ...change }
  if (place === undefined) return
  try {
    localStorage.setItem(place, JSON.stringify(kept))
  } catch (error) {
    console.warn('[Chat] What is unsent lasts only as long as this page:', error)
  }
}
