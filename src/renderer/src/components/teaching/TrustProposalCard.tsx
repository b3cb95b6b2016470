/*
 * Loads the proposed trust change that belongs to a curriculum, lets the user pick another mode,
 * and sends the decision back. What is drawn follows from the state: an error line while there is
 * no proposal, then the card, and a single sentence once the decision has been resolved. The first
 * button ratifies or amends, depending on whether the chosen mode still equals the proposed one.
 */
import { useState } from 'react'
import type { TrustMode } from '../../../../contract/index.ts'
import { STRANGERS } from '../../../../contract/workOf.ts'
import { ErrorLine, useAction, useRequest } from '../../../shared/index.ts'
import { MEANINGS, MODES } from '../agents/trustModes.ts'
import { HudSelect } from '../controls/HudSelect.tsx'
import { WorkButton } from '../controls/WorkButton.tsx'
import { useRecords } from '../records/useRecords.ts'
import card from './Card.module.css'
import styles from './TrustProposalCard.module.css'

/** Shown after an agent has graduated. The user decides whether it is trusted more from now on. */
export function TrustProposalCard({ curriculumId }: { curriculumId: string }) {
  const { education } = window.tavik
  const { agents } = useRecords()
  const proposal = useRequest(() => education.proposeTrustChange(curriculumId), [curriculumId])
  const [picked, setPicked] = useState<TrustMode | null>(null)
  // The user's pick wins over the proposal. The last fallback only fills the time before a
  // proposal has loaded, when the card isn't drawn yet.
  const to = picked ?? proposal.value?.to ?? 'supervised'
  const [result, setResult] = useState<string | null>(null)
  const resolving = useAction(async (decision: 'ratify' | 'amend' | 'decline') => {
    // A mode goes along only with an amendment. If 'supervised' is proposed and the user picks
    // another mode, that pick is sent with 'amend'; picking 'supervised' again sends 'ratify' and
    // undefined.
    const { before, after } = await education.resolveTrustProposal(
      curriculumId,
      decision,
      decision === 'amend' ? to : undefined,
    )
    // The sentence rests on the two modes in the answer, not on the button that was pressed.
    setResult(before === after ? `Trust stays at ${MODES[after]}.` : `Trust is ${MODES[after]} now.`)
    // Not awaited, so the action doesn't stay under way for it.
    void agents.again()
  })

  // Must stay below the hooks, which have to run on each render.
  if (!proposal.value) return <ErrorLine>{proposal.error}</ErrorLine>
  const { agentId, from, to: proposed, scopeNote } = proposal.value
  const name = agents.value?.find(({ id }) => id === agentId)?.name ?? 'the agent'
  if (result) return <p className="second">{result}</p>
  return (
    <section className={`decision-card ${card.card}`} aria-label={`Trust in ${name}`}>
      <div className={styles.modes}>
        <span className="title">{name}</span>
        <span className="second">{MODES[from]} →</span>
        <HudSelect
          regId={`trustProposal.mode.${curriculumId}`}
          surface="trustProposal"
          label="Trust from now on"
          value={to}
          options={Object.entries(MODES).map(([value, label]) => ({ value, label }))}
          onChange={mode => setPicked(mode as TrustMode)}
        />
      </div>
      <p className="second" data-tvk-work-of={STRANGERS}>
        {scopeNote}
      </p>
      <p className="second">
        <span className={card.amber}>This holds for all that {name} does.</span> {MODES[to]}: {MEANINGS[to]}
      </p>
      <div className={styles.modes}>
        <WorkButton
          regId={`trustProposal.ratify.${curriculumId}`}
          surface="trustProposal"
          className="button"
          underWay={resolving.underWay}
          onClick={() => resolving.run(to === proposed ? 'ratify' : 'amend')}
        >
          {to === from ? 'Keep as it is' : 'Ratify'}
        </WorkButton>
        <WorkButton
          regId={`trustProposal.decline.${curriculumId}`}
          surface="trustProposal"
          className="button"
          underWay={resolving.underWay}
          onClick={() => resolving.run('decline')}
        >
          Decline
        </WorkButton>
      </div>
      <ErrorLine>{resolving.error}</ErrorLine>
    </section>
  )
}
