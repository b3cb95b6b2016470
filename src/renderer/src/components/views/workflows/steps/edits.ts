import { isDriven } from '../../../../../shared/index.ts'
import { createValue } from '../../../../lib/value.ts'

interface Unsaved {
  readonly fields: object
  /** Whether the user has changed any of it, and not only the chief. */
  readonly isUsers: boolean
}

const all = createValue<ReadonlyMap<string, Unsaved>>(new Map())

/** The steps with changes that aren't saved. */
export const useUnsaved = (): ReadonlyMap<string, unknown> => all.useValue()

export const isUnsaved = (stepId: string): boolean => all.get().has(stepId)

/** Why the chief can't change or save a step: to save it would save what the user has only begun. */
export const refusalFor = (stepId: string) => (all.get().get(stepId)?.isUsers ? USERS_OWN : undefined)

const USERS_OWN = {
  ok: false,
  error: 'The user is changing that step, and hasn’t saved it yet. Once they have, it can be changed again.',
} as const

/** The unsaved changes to a step, by field. They are kept while something else is shown. */
export function useEdits<Fields extends object>(stepId: string) {
  const edits = all.useValue().get(stepId)
  return {
    edits: (edits?.fields ?? {}) as Partial<Fields>,
    edit(changed: Partial<Fields>) {
      const refusal = isDriven() && refusalFor(stepId)
      if (refusal) return refusal
      const before = all.get().get(stepId)
      const fields = { ...before?.fields, ...changed }
      all.set(new Map(all.get()).set(stepId, { fields, isUsers: before?.isUsers || !isDriven() }))
    },
    /** Removes the changes after they were saved. If the user has changed more meanwhile, all are kept. */
    forget() {
      if (all.get().get(stepId) === edits) all.set(new Map([...all.get()].filter(([id]) => id !== stepId)))
    },
  }
}
