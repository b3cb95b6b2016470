import { isDriven } from '../../shared/index.ts'
import { takesText } from './keyboard.ts'

/**
 * By control id: the text that the user has last written in each field. The field itself is another element after each
 * look at another view.
 */
const byUser = new Map<string, string>()

const idOf = (field: Element) => field.getAttribute('data-tvk-control') ?? ''

document.addEventListener(
  'input',
  ({ target }) => {
    if (!isDriven() && takesText(target)) byUser.set(idOf(target), target.value)
  },
  true,
)

/** The fields of forms that the user has sent. */
const sent = new WeakSet<Element>()

// After the user has sent a form its texts are finished, even if it shows them again.
document.addEventListener(
  'submit',
  ({ target }) => {
    if (!(target instanceof HTMLFormElement)) return
    for (const field of target.elements) {
      byUser.delete(idOf(field))
      sent.add(field)
    }
  },
  true,
)

/** The text that the user has begun in a field and that wasn't used yet, as far as the page can tell. */
export const begunIn = (field: unknown): string =>
  takesText(field) && field.value === byUser.get(idOf(field)) ? field.value : ''

/** Whether the user has begun to write in any field of a part of the page. */
export const holdsBegun = (part: Element): boolean =>
  [...part.querySelectorAll('input, textarea')].some(field => begunIn(field) !== '')

/** Whether closing a part of the page would lose a text that the user has begun. Some texts are kept, or saved already. */
export const wouldLoseBegun = (part: Element): boolean =>
  [...part.querySelectorAll('input, textarea')].some(
    field => begunIn(field) !== '' && !field.closest('[data-keeps-texts]'),
  )

/** As `wouldLoseBegun`, also for the texts of a form that was sent in vain: they are still needed. */
export const wouldLoseTexts = (part: Element): boolean =>
  wouldLoseBegun(part) ||
  [...part.querySelectorAll('input, textarea')].some(
    field =>
      sent.has(field) && takesText(field) && field.value !== '' && !field.closest('[data-keeps-texts]'),
  )

/** Says whose the text of a field is that was just filled in by the chief. */
export function noteText(id: string, usersOwn?: string): void {
  if (usersOwn === undefined) byUser.delete(id)
  else byUser.set(id, usersOwn)
}
