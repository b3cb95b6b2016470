import type { Finding } from '../../contract/index.ts'

const PROPOSALS = ['hr_skill_proposal', 'hr_promotion_pending']

/** Carries out what the user accepted. Takes the finding as it was before. */
export function onHrProposalAcknowledged({ kind, status }: Finding): void {
  if (status !== 'open' || !PROPOSALS.includes(kind)) return
  throw new Error('The HR agent can’t write accepted proposals yet. This one stays open.')
}
