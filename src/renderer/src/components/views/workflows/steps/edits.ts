import { createValue } from '../../../../lib/value.ts'

const all = createValue<ReadonlyMap<string, object>>(new Map())

/** The steps in which the user has changed something and not saved it. */
export const useUnsaved = (): ReadonlyMap<string, object> => all.useValue()

/** What the user has changed in a step, field by field, until it is saved. It outlives a look elsewhere. */
export function useEdits<Fields extends object>(stepId: string) {
  return {
    edits: (all.useValue().get(stepId) ?? {}) as Partial<Fields>,
    edit: (changed: Partial<Fields>) =>
      all.set(new Map(all.get()).set(stepId, { ...all.get().get(stepId), ...changed })),
    forget: () => all.set(new Map([...all.get()].filter(([id]) => id !== stepId))),
  }
}
