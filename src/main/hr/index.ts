import type { Finding } from '../../contract/index.ts'
import { ExplainedError } from '../errors/index.ts'

export { registerHrHandlers } from './channels.ts'

const PROPOSALS = ['hr_skill_proposal', 'hr_promotion_pending']

/** Carries out what the user accepted. Takes the finding as it was before. */
export function onHrProposalAcknowledged({ kind, status }: Finding): void {
  if (status !== 'open' || !PROPOSALS.includes(kind)) return
  throw new ExplainedError('The HR agent can’t write accepted proposals yet. This one stays open.')
}

export interface CurationRequest {
  readonly targetAgentId: string
  readonly content: string
  /** Where the knowledge comes from; `ref` is the page's address. */
  readonly source:
    | { readonly kind: 'operator' | 'chief' | 'hr' }
    | { readonly kind: 'web'; readonly ref: string }
}

export type CurationResult =
  | { readonly ok: true; readonly file: string; readonly gated: boolean }
  | { readonly ok: false; readonly reason: string }

/** Adds to what an agent knows. */
export async function requestHrCuration(_request: CurationRequest): Promise<CurationResult> {
  return {
    ok: false,
    reason: "Adding to an agent's knowledge is not available yet. Nothing was recorded.",
  }
}
