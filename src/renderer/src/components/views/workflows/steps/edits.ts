import { isDriven } from '../../../../../shared/index.ts'
import { createValue } from '../../../../lib/value.ts'

interface Unsaved {
  readonly fields: object
  /** Whether the user has changed any of it, and not only the chief. */
  readonly isUsers: boolean
}

const all = createValue<ReadonlyMap<string, Unsaved>>(new Map())

/** Removes what was begun in these steps. */
export const forgetSteps = (stepIds: readonly string[]): void =>
  all.set(new Map([...all.get()].filter(([id]) => !stepIds.includes(id))))

/** The steps with changes that aren't saved. */
export const useUnsaved = (): ReadonlyMap<string, unknown> => all.useValue()

export const isUnsaved = (stepId: string): boolean => all.get().has(stepId)

/** Keeps what the user has begun in steps for the next start. */
export const begunSteps = {
  name: 'begun:steps',
  now() {
    const users = [...all.get()].filter(([, { isUsers }]) => isUsers)
    return users.length > 0 ? users : null
  },
  resume: (begun: Iterable<readonly [string, Unsaved]>) => all.set(new Map([...all.get(), ...begun])),
  follow: all.follow,
}

/** Why the chief can't change or save a step: to save it would save what the user has only begun. */
export const refusalFor = (stepId: string) => (all.get().get(stepId)?.isUsers ? USERS_OWN : undefined)

const USERS_OWN = {
  ok: false,
  error: 'The user is changing that step, and hasn’t saved it yet. Once they have, it can be changed again.',
} as const

/** The unsaved changes to a step, by field. They are kept while something else is shown. What is as in `stored` is none. */
export function useEdits<Fields extends object>(stepId: string, stored: Partial<Fields> = {}) {
  const edits = all.useValue().get(stepId)
  return {
    edits: (edits?.fields ?? {}) as Partial<Fields>,
    edit(changed: Partial<Fields>) {
      const refusal = isDriven() && refusalFor(stepId)
      if (refusal) return refusal
      const { fields, isUsers = false } = all.get().get(stepId) ?? {}
      const left = Object.entries({ ...fields, ...changed }).filter(
        ([name, value]) => !(name in stored) || value !== Reflect.get(stored, name),
      )
      if (left.length === 0) return forgetSteps([stepId])
      const unsaved = { fields: Object.fromEntries(left), isUsers: isUsers || !isDriven() }
      all.set(new Map(all.get()).set(stepId, unsaved))
    },
    /** Removes the changes after they were saved. If the user has changed more meanwhile, all are kept. */
    forget() {
      if (all.get().get(stepId) === edits) forgetSteps([stepId])
    },
  }
}
