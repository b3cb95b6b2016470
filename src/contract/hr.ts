/*
 * Types the requests by which pages read and patch the HR configuration, list findings, and
 * propose an account and then have it created.
 */
import type { Finding } from './governance.ts'
import type { SuccessResult } from './results.ts'
import type { ShortText } from './texts.ts'

export interface HrConfig {
  readonly id: string
  readonly agentId: string | null
  readonly agentName: ShortText
  readonly onboardingComplete: boolean
  readonly createdAt: string
}

/** An account for an agent that is to be created in a suite. */
export interface ProvisionProposal {
  readonly platform: 'gws' | 'm365' | 'zoho'
  readonly identityName: ShortText
  readonly email: ShortText
  readonly firstName: ShortText
  readonly lastName: ShortText
  readonly costNote?: string
  readonly platforms?: readonly string[]
}

/**
 * Both forms have `proposed: true`, so callers must tell them apart by the other fields. Only the
 * second carries the `findingId` that 'hr:executeProvision' takes.
 */
export type ProvisionProposalAnswer =
  | { proposed: true; awaitingPolicyRatification: true }
  | { proposed: true; awaitingPerActionApproval: true; findingId: string }

/**
 * A patch can't name `id` or `createdAt`. `{ onboardingComplete: true }` is valid by itself, and
 * `{ agentId: null }` is a value of its own, distinct from leaving `agentId` out.
 */
export type HrConfigPatch = Partial<Pick<HrConfig, 'agentId' | 'agentName' | 'onboardingComplete'>>

export interface HrRequests {
  'hr:getConfig': () => HrConfig
  'hr:saveConfig': (patch: HrConfigPatch) => HrConfig
  'hr:forceHealthCheck': () => void
  'hr:forceReport': () => void
  'hr:listHealthFindings': () => Finding[]
  'hr:listReports': () => Finding[]
  'hr:listProposals': () => Finding[]
  'hr:proposeProvision': (proposal: ProvisionProposal) => ProvisionProposalAnswer
  'hr:executeProvision': (
    findingId: string,
    credential: { token: string },
  ) => SuccessResult<{ platformUserId: string }>
}
