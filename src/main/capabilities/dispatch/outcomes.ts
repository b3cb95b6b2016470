import type { ActionProgress, CapabilityProposal } from '../../../contract/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'

/** What came of one action. Its sentences go back to the chief's model. */
export type DispatchOutcome =
  /** Nothing was done. */
  | {
      readonly status: 'error'
      readonly ending: 'error'
      readonly id: string
      readonly message: string
      /** Words of others that the model needs to go on. They aren't shown to the user here. */
      readonly quoted?: string
      /** Set if this turn had already done the same. */
      readonly isRepeated?: true
    }
  /** It waits for the user's word. */
  | (CapabilityProposal & { readonly status: 'proposal'; readonly params: CapabilityParams })
  | {
      readonly status: 'done'
      readonly ending: 'done' | 'started' | 'opened' | 'handoff'
      readonly id: string
      readonly deed?: string
      readonly workOf?: string
      readonly whole?: string
      readonly sameAs?: string
      readonly result: unknown
      readonly evidence: string
      readonly message: string
    }
  /** It was begun on screen and not completed. */
  | {
      readonly status: 'failed'
      readonly ending: 'failed' | 'stopped'
      /** How far it came, if it was stopped. */
      readonly progress?: ActionProgress
      readonly id: string
      readonly deed?: string
      readonly workOf?: string
      readonly whole?: string
      readonly sameAs?: string
      readonly message: string
      readonly evidence: string
    }

/** One that doesn't wait for the user any more. */
export type SettledOutcome = Exclude<DispatchOutcome, { readonly status: 'proposal' }>

export const refused = (
  id: string,
  message: string,
  quoted?: string,
): Extract<DispatchOutcome, { readonly status: 'error' }> => ({
  status: 'error',
  ending: 'error',
  id,
  message,
  ...(quoted && { quoted }),
})
