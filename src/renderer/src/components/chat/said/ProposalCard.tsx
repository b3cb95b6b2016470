/*
 * Shows a proposed action and collects the user's answer to it. The card keeps no state of its own
 * about the decision: it derives from the proposal whether the question waits, runs, has expired
 * or is merely shown, and the functions from decide.ts receive the conversation, the entry and the
 * proposal to act on. While the question waits, one effect brings the card into reach and another
 * runs a timer up to its expiry.
 */
import { useEffect, useRef } from 'react'
import type { Proposal } from '../../../../shared/conversation/entry.ts'
import { Details } from '../../../../shared/details/Details.tsx'
import { ErrorLine, RegButton, StateGlyph, useAction } from '../../../../shared/index.ts'
import { uncover } from '../../layers/useLayer.ts'
import { approveProposedAction, declineProposedAction, expireProposedAction } from '../talk/decide.ts'
import styles from './ProposalCard.module.css'

interface ProposalCardProps {
  conversation: string
  entryId: string
  proposal: Proposal
}

/** An action that the chief may carry out only once the user has said so. */
export function ProposalCard({ conversation, entryId, proposal }: ProposalCardProps) {
  const { token, title, gate, isUnderWay, isDecided } = proposal
  const declining = useAction(() => declineProposedAction(conversation, entryId, proposal))
  const card = useRef<HTMLElement>(null)
  // The token is what makes a question answerable: without one there are no buttons, and their
  // regIds are built from it.
  const isOpen = token !== undefined
  const isDestructive = gate === 'destructive'
  // Under way is tested first, so a proposal that runs while it still has its token counts as
  // running and loses its buttons.
  const state = isUnderWay ? 'running' : isOpen ? 'waiting' : null
  const isAsking = state === 'waiting'
  // Earlier versions didn't keep whether a question was answered, nor what it was about.
  const isExpired = !isOpen && !isDecided && proposal.details !== undefined

  // The chief may have opened what lies over its question, and a press on Approve would only close that.
  useEffect(() => {
    // Depends on isAsking alone, so it runs when the question starts to wait, not whenever the
    // proposal changes. A card that isn't rendered, for instance inside a hidden parent, uncovers
    // nothing.
    if (isAsking && card.current?.checkVisibility()) uncover(card.current)
  }, [isAsking])

  useEffect(() => {
    // A question without an expiry waits with no timer.
    if (!isAsking || !proposal.expiresAt) return
    // The delay is counted from now, not from when the question was asked: one that expires at
    // 12:05 and is drawn at 12:03 gets 120,000 ms. If the time has already passed, the delay is
    // negative and the timer fires at once.
    const left = Date.parse(proposal.expiresAt) - Date.now()
    const timer = setTimeout(expireProposedAction, left, conversation, entryId, proposal)
    // Without this, a question that was answered or replaced in the meantime would still be
    // expired by its old timer.
    return () => clearTimeout(timer)
  }, [isAsking, conversation, entryId, proposal])

  return (
    <section ref={card} className={styles.card} data-state={state} aria-label={`Proposal: ${title}`}>
      <header className={styles.head}>
        <p className={`caption ${styles.state}`}>
          {state && <StateGlyph state={state} />}
          {isUnderWay ? 'Under way' : isOpen ? 'Waits for you' : isExpired ? 'Expired' : 'Proposed'}
          {isDestructive && isOpen && <span className={`badge ${styles.destructive}`}>Destructive</span>}
        </p>
        <h3 className={styles.title}>{title}</h3>
      </header>
      <ProposalDetails id={entryId} proposal={proposal} />
      {isAsking && (
        <div className={styles.answers}>
          <RegButton
            regId={`chief.approve.${token}`}
            surface="chief"
            className={`button ${isDestructive ? 'destructive' : 'primary'}`}
            onClick={() => approveProposedAction(conversation, entryId, proposal)}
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
      {isExpired && (
        <p className={`second ${styles.expired}`}>Nothing was done. Ask again if you still want it.</p>
      )}
      <ErrorLine>{declining.error}</ErrorLine>
    </section>
  )
}

/** What exactly would be done. In earlier versions, only one line of it was stored. */
function ProposalDetails({ id, proposal }: { id: string; proposal: Proposal }) {
  const { details, paramsSummary } = proposal
  if (details) return <Details regId={`chief.detail.${id}`} surface="chief" details={details} />
  return <p className={styles.text}>{paramsSummary === '(no params)' ? '' : paramsSummary}</p>
}
