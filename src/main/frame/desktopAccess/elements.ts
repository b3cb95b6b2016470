import { clipLine, withoutHidden } from '../text/index.ts'
import type { AddressableElement, ElementActionResult, ElementSnapshot } from './adapter.ts'
import type { Reply } from './companion.ts'

// Controls of other applications, and elements of pages: how they are listed, and found again by whoever has read that.

interface Listed {
  readonly ref: number
  readonly role: string
  readonly name: string
}

/** A control's role as people and models read it. */
export const roleOf = ({ role }: Pick<Listed, 'role'>): string => role.replace(/^AX/, '').toLowerCase()

/** A control's name as people and models read it. */
export const labelOf = (name: string): string => clipLine(withoutHidden(name), 200)

/**
 * Blanks and signs that nobody sees get lost, or are added, when a name is read and written down again, and letters with
 * an accent become one sign.
 */
const legible = (text: string) => text.normalize().replace(/[\s\p{Default_Ignorable_Code_Point}]+/gu, '')

const isCalled = ({ name }: Listed, read: string) => legible(labelOf(name)) === legible(read)

const isAlike = (one: Listed, other: Listed) =>
  isCalled(one, labelOf(other.name)) && roleOf(one) === roleOf(other)

/** What can be told from everything else in its list, by its role and name. */
export const distinct = <Each extends Listed>(all: readonly Each[]): readonly Each[] =>
  all.filter(one => all.filter(other => isAlike(one, other)).length === 1)

/** Says in a list which of its entries can't be used by their numbers. */
export const noteOnRepeated = (all: readonly Listed[]): readonly string[] =>
  distinct(all).length === all.length
    ? []
    : [
        'What stands here more than once can’t be used by its number, since nothing tells which one is meant. Use computer_use_task for it.',
      ]

/**
 * Finds what somebody means who has read a list: by its name, wherever it stands by now. Its number only tells it from
 * one of another role, such as a field from the button beside it. `times` is how often the name is there.
 */
export function findListed<Each extends Listed>(
  all: readonly Each[],
  ref: number,
  read: string,
): { readonly found?: Each | undefined; readonly times: number } {
  const called = all.filter(each => isCalled(each, read))
  const found = called.length === 1 ? called : distinct(called).filter(each => each.ref === ref)
  return { found: found[0], times: called.length }
}

// What both companion programs answer.

let listings = 0
/** By application: the listing whose numbers its program still knows. */
const known = new Map<string, number>()

/** For when a program has ended: the next one knows no numbers. */
export const forgetNumbers = (): void => known.clear()

export function snapshotIn(appId: string, { ok, elements, error }: Reply, failure: string): ElementSnapshot {
  known.delete(appId)
  if (!ok) return { ok, error: error || failure }
  const listing = ++listings
  known.set(appId, listing)
  const controls = (elements as readonly Omit<AddressableElement, 'listing'>[] | undefined) ?? []
  return { ok, elements: controls.map(control => ({ ...control, listing })) }
}

type Numbered = AddressableElement | { readonly ok: false; readonly error: string }

/**
 * A control with the number under which its program knows it by now. Lists the controls anew if somebody else has done
 * so meanwhile.
 */
export async function controlByItsNumber(
  appId: string,
  control: AddressableElement,
  list: () => Promise<ElementSnapshot>,
): Promise<Numbered> {
  if (known.get(appId) === control.listing) return control
  const now = await list()
  if (!now.ok) return now
  const same = distinct(now.elements).find(each => isAlike(each, control))
  const error = `the window changed — '${labelOf(control.name)}' is gone, or there more than once. Nothing was done.`
  return same ?? { ok: false, error }
}

/** How long to wait for a control's name. A question to the user can't be shown before. */
export const NAME_MS = 1000

export const nameIn = ({ name }: Reply): string | undefined =>
  typeof name === 'string' && name ? name : undefined

export const actionIn = ({ ok, performed, error, mayBeDone }: Reply): ElementActionResult =>
  ok
    ? { ok, performed: String(performed ?? 'done') }
    : { ok, error: error || 'the action was refused', mayBeDone }
