/*
 * Lets the user review curricula that are proposed already, or have a new one generated for the
 * learner from the query. Both ways end in `shown`, the id of the one curriculum whose gate card
 * is open. Whether generation is under way is known from two places: the list of work, which is
 * requested again on each change event, and the action started here. Together they keep the button
 * busy even if the card is mounted afresh meanwhile.
 */
import { useEffect, useState } from 'react'
import type { Agent, SkillAcquisitionResult } from '../../../../../contract/index.ts'
import { ErrorLine, RegButton, useAction, useLatest, useRequest } from '../../../../shared/index.ts'
import { WorkButton } from '../../controls/WorkButton.tsx'
import { isSystemAgent } from '../../records/roster.ts'
import { CurriculumGateCard } from '../../teaching/CurriculumGateCard.tsx'
import styles from './SkillAcquisitionCard.module.css'

interface TrackBProps {
  setId: string
  query: string
  learner: Agent | undefined
  /** Curricula that are proposed already and wait for the user's choice. */
  proposed: SkillAcquisitionResult['proposedCurricula']
}

/** Where no skill covers a wish, the agent can learn the subject. */
export function TrackB({ setId, query, learner, proposed }: TrackBProps) {
  const [shown, setShown] = useState<string | null>(null)
  const work = useRequest(() => window.tavik.education.listWork())
  const latest = useLatest(work.again)
  // What onChanged returns is handed to React as the effect's cleanup. Going through `latest` lets
  // one subscription call the current `work.again` without subscribing anew at each render.
  useEffect(() => window.tavik.education.onChanged(() => latest.current()), [latest])
  // The search for study material may have begun on this card before it was last closed.
  const isSourcing = Boolean(
    work.value?.some(
      ({ kind, agentId, domain, error }) =>
        kind === 'sourcing' && agentId === learner?.id && domain === query && !error,
    ),
  )
  const sourcing = useAction(async () => {
    // The button is disabled without a learner but not for a system agent, so that choice is
    // answered with a message.
    if (!learner || isSystemAgent(learner)) {
      return { ok: false, error: 'Only hired agents can learn. Choose one above.' }
    }
    const answer = await window.tavik.education.generate(learner.id, query)
    // An answer without an id leaves open whatever was shown before.
    if ('id' in answer) setShown(answer.id)
    return answer
  })
  // Work that has ended in an error does not count as sourcing, so the button is free for another
  // try.
  const underWay = isSourcing || sourcing.underWay

  return (
    <>
      <div className={styles.acts}>
        {proposed.map(({ id, domain }) => (
          <RegButton
            key={id}
            regId={`skillAcq.review-proposed-curriculum.${id}`}
            surface="skillAcq"
            className="button"
            aria-expanded={shown === id}
            onClick={() => setShown(shown === id ? null : id)}
          >
            {`REVIEW PROPOSED CURRICULUM: ${domain.slice(0, 48)}`}
          </RegButton>
        ))}
        <WorkButton
          regId={`skillAcq.ctrl.${setId}`}
          surface="skillAcq"
          className="button"
          underWay={underWay}
          disabled={!learner}
          onClick={sourcing.run}
        >
          {underWay ? 'SOURCING CURRICULUM… (HR + Researcher)' : 'SOURCE NEW CURRICULUM (TRACK B)'}
        </WorkButton>
      </div>
      <ErrorLine>{sourcing.error}</ErrorLine>
      {shown && <CurriculumGateCard curriculumId={shown} />}
    </>
  )
}
