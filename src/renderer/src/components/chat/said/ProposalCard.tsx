import { StateGlyph } from '../../../../shared/icons.tsx'
import { RegButton, useAction } from '../../../../shared/index.ts'
import { ErrorLine } from '../../controls/ErrorLine.tsx'
import { approve, decline } from '../talk/decide.ts'
import type { Proposal } from '../talk/entry.ts'
import styles from './ProposalCard.module.css'
import { useNamed } from './useNamed.ts'

interface ProposalCardProps {
  conversation: string
  entryId: string
  proposal: Proposal
}

/** An action that the chief may carry out only once the user has said so. */
export function ProposalCard({ conversation, entryId, proposal }: ProposalCardProps) {
  const { token, title, isDestructive, isUnderWay } = proposal
  const summary = useNamed(proposal.summary)
  const declining = useAction(() => decline(conversation, entryId, proposal))
  const isOpen = token !== undefined
  const state = isUnderWay ? 'running' : isOpen ? 'waiting' : null

  return (
    <section className={styles.card} data-state={state} aria-label={`Proposal: ${title}`}>
      <p className={`caption ${styles.state}`}>
        {state && <StateGlyph state={state} />}
        {isUnderWay ? 'Under way' : isOpen ? 'Waits for you' : 'Proposed'}
        {isDestructive && isOpen && <span className={`badge ${styles.destructive}`}>Destructive</span>}
      </p>
      <h3 className={styles.title}>{title}</h3>
      {summary && <p className={styles.summary}>{summary}</p>}
      {isOpen && !isUnderWay && (
        <div className={styles.answers}>
          <RegButton
            regId={`chief.approve.${token}`}
            surface="chief"
            className={`button ${isDestructive ? 'destructive' : 'primary'}`}
            onClick={() => approve(conversation, entryId, proposal)}
          >
            Approve
          </RegButton>
          <RegButton
            regId={`chief.decline.${token}`}
            surface="chief"
            className="button"
            disabled={declining.underWay}
            onClick={() => declining.run()}
          >
            Decline
          </RegButton>
        </div>
      )}
      <ErrorLine>{declining.error}</ErrorLine>
    </section>
  )
}
