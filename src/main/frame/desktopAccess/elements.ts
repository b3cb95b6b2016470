import type { AddressableElement, ElementActionResult, ElementSnapshot } from './adapter.ts'
import type { Reply } from './companion.ts'

// Reads what both companion programs answer about the controls of other applications.

export const snapshotIn = ({ ok, elements, error }: Reply, failure: string): ElementSnapshot =>
  ok
    ? { ok, elements: (elements as readonly AddressableElement[] | undefined) ?? [] }
    : { ok, error: error || failure }

/** A control's role as people and models read it. */
export const roleOf = ({ role }: AddressableElement): string => role.replace(/^AX/, '').toLowerCase()

/** How long to wait for a control's name. A question to the user can't be shown before. */
export const NAME_MS = 1000

export const nameIn = ({ name }: Reply): string | undefined =>
  typeof name === 'string' && name ? name : undefined

export const actionIn = ({ ok, performed, error, mayBeDone }: Reply): ElementActionResult =>
  ok
    ? { ok, performed: String(performed ?? 'done') }
    : { ok, error: error || 'the action was refused', mayBeDone }
