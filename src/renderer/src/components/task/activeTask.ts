import { createValue } from '../../lib/value.ts'

export interface ActiveTask {
  readonly taskId: string
  readonly providerId: string | undefined
}

const active = createValue<ActiveTask | null>(null)

export const setActiveTask = active.set

/** The task that was handed to a model last, and to which provider. */
export const useActiveTask = active.useValue
