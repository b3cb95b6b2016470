import type { ActionProgress, CapabilityProposal } from '../../../../contract/index.ts'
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
      /** Why it was left: this turn has done it already, or the user doesn't want it. */
      readonly left?: 'already done' | 'not wanted'
      readonly sought?: string
    }
  /** The action waits for the user's approval. */
  | (CapabilityProposal & {
      readonly status: 'proposal'
      readonly params: CapabilityParams
      /** The details in one line, for a user who only hears them. */
      readonly aloud: string
      /** The user's message may not want it. */
      readonly isOwnIdea?: boolean | undefined
    })
  | {
      readonly status: 'done'
      readonly ending: 'done' | 'started' | 'opened' | 'handoff'
      readonly id: string
      readonly deed?: string
      readonly workOf?: string
      readonly whole?: string
      readonly sameAs?: string
      readonly sought?: string
      readonly result: unknown
      readonly evidence: string
      readonly message: string
    }
  /** The action has begun on the screen, but wasn't completed. */
  | {
      readonly status: 'failed'
      readonly ending: 'failed' | 'stopped'
      /** How far it came, if it was stopped. */
      readonly progress?: ActionProgress
      readonly reason?: string
      readonly id: string
      readonly deed?: string
      readonly workOf?: string
      readonly whole?: string
      readonly sameAs?: string
      readonly message: string
      readonly evidence: string
    }

/** The outcome of an action that isn't waiting for the user. */
export type SettledOutcome = Exclude<DispatchOutcome, { readonly status: 'proposal' }>

export const refusedOutcome = (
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
