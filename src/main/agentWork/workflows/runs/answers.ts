import { RUN_CANCELLED } from '../../../../contract/workflows.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'

/** The user has cancelled the run, so this isn't a fault. */
export class RunCancelled extends ExplainedError {
  constructor() {
    super(RUN_CANCELLED)
  }
}

/** What the user decides about a step that waits. */
export type ApprovalResolution =
  { readonly kind: 'approve' | 'skip' | 'cancel' } | { readonly kind: 'override'; readonly branch: string }

const waiting = new Map<string, (answer: ApprovalResolution) => void>()

/** The user's answer to the question that a task asks, however long that takes. */
export const answerTo = (taskId: string): Promise<ApprovalResolution> =>
  new Promise(resolve => waiting.set(taskId, resolve))

/** Passes on the user's answer. Answers whether the task was waiting for one. */
export function resolvePendingApproval(taskId: string, answer: ApprovalResolution): boolean {
  const resolve = waiting.get(taskId)
  waiting.delete(taskId)
  resolve?.(answer)
  return resolve !== undefined
}
