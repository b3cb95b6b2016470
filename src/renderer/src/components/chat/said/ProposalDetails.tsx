import type { Proposal } from '../../../../shared/conversation/entry.ts'
import { Details } from '../../../../shared/details/Details.tsx'
import styles from './ProposalCard.module.css'

/** What exactly would be done. In earlier versions, only one line of it was stored. */
export function ProposalDetails({ id, proposal }: { id: string; proposal: Proposal }) {
  const { details, paramsSummary } = proposal
  if (details) return <Details regId={`chief.detail.${id}`} surface="chief" details={details} />
  return <p className={styles.text}>{paramsSummary === '(no params)' ? '' : paramsSummary}</p>
}
