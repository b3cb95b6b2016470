import { createValue } from '../../../../lib/value.ts'

const all = createValue<ReadonlyMap<string, object>>(new Map())

/** The steps in which the user has changed something and not saved it. */
export const useUnsaved = (): ReadonlyMap<string, object> => all.useValue()

export const isUnsaved = (stepId: string): boolean => all.get().has(stepId)

/** What the user has changed in a step, field by field, until it is saved. It outlives a look elsewhere. */
export function useEdits<Fields extends object>(stepId: string) {
  const edits = all.useValue().get(stepId)
  return {
    edits: (edits ?? {}) as Partial<Fields>,
    edit: (changed: Partial<Fields>) =>
      all.set(new Map(all.get()).set(stepId, { ...all.get().get(stepId), ...changed })),
    /** Once they are stored. What the user has written meanwhile stays. */
    forget() {
      if (all.get().get(stepId) === edits) all.set(new Map([...all.get()].filter(([id]) => id !== stepId)))
    },
  }
}
