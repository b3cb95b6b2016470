import type { ActionProgress, CapabilityProposal } from '../../../contract/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'

/** What came of one action. Its sentences go back to the chief's model. */
export type DispatchOutcome =
  /** Nothing was done. */
  | { readonly status: 'error'; readonly ending: 'error'; readonly id: string; readonly message: string }
  /** It waits for the user's word. */
  | (CapabilityProposal & { readonly status: 'proposal'; readonly params: CapabilityParams })
  | {
      readonly status: 'done'
      readonly ending: 'done' | 'handoff'
      readonly id: string
      readonly result: unknown
      readonly evidence: string
      readonly message: string
    }
  /** It was begun on screen and not completed. */
  | {
      readonly status: 'failed'
      readonly ending: 'failed' | 'stopped'
      /** Of one that was stopped. */
      readonly progress?: ActionProgress
      readonly id: string
      readonly message: string
      readonly evidence: string
    }

export const refused = (id: string, message: string): DispatchOutcome => ({
  status: 'error',
  ending: 'error',
  id,
  message,
})
