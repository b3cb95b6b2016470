import { createValue } from '../../../../lib/value.ts'

const all = createValue<ReadonlyMap<string, object>>(new Map())

/** The steps with changes that the user hasn't saved. */
export const useUnsaved = (): ReadonlyMap<string, object> => all.useValue()

export const isUnsaved = (stepId: string): boolean => all.get().has(stepId)

/** The user's unsaved changes to a step, by field. They are kept while something else is shown. */
export function useEdits<Fields extends object>(stepId: string) {
  const edits = all.useValue().get(stepId)
  return {
    edits: (edits ?? {}) as Partial<Fields>,
    edit: (changed: Partial<Fields>) =>
      all.set(new Map(all.get()).set(stepId, { ...all.get().get(stepId), ...changed })),
    /** Removes the changes after they were saved. If the user has changed more meanwhile, all are kept. */
    forget() {
      if (all.get().get(stepId) === edits) all.set(new Map([...all.get()].filter(([id]) => id !== stepId)))
    },
  }
}
