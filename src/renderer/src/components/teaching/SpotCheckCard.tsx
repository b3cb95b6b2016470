/*
 * Shows a learner's answer with its rubric, takes the user's points for each criterion, and then
 * sets them beside the HR agent's. The comparison and the HR agent's reasoning are read only from
 * the reply to the submission, so the form has nothing of them to show beforehand. Points are kept
 * as text outside the component, by check, and become numbers on submission. The card ends either
 * with the comparison or, if the user skips, with a single line.
 */
import { useState } from 'react'
import type { SpotCheckAgreement } from '../../../../contract/index.ts'
import { STRANGERS } from '../../../../contract/workOf.ts'
import { ErrorLine, RegButton, RegField, useAction, useRequest } from '../../../shared/index.ts'
import { createValue } from '../../lib/value.ts'
import { WorkButton } from '../controls/WorkButton.tsx'
import { useNames } from '../records/useNames.ts'
import card from './Card.module.css'
import styles from './SpotCheckCard.module.css'

/** By check and criterion: the points on checks that the user hasn't submitted yet. */
const drafts = createValue<Readonly<Record<string, Readonly<Record<string, string>>>>>({})

/** The user scores an answer without knowing how the HR agent has scored it. They then see how reliable that is. */
export function SpotCheckCard({ checkId }: { checkId: string }) {
  const { education } = window.tavik
  const check = useRequest(() => education.spotCheckPayload(checkId), [checkId])
  const nameOf = useNames()
  // Text rather than numbers, so that a half-typed "2." stays in the field as it is. A criterion
  // nobody has filled in has no entry.
  const points = drafts.useValue()[checkId] ?? {}
  const [result, setResult] = useState<{ agreement: SpotCheckAgreement; reasoning: string } | null>(null)
  const [isSkipped, setSkipped] = useState(false)
  const submitting = useAction(async () => {
    // Points are checked first, since they can't be corrected after they were submitted.
    const wrong = check.value?.rubric.criteria.find(({ name, maxPoints }) => {
      const given = Number(points[name])
      // Written as a negation so that text which isn't a number is refused too: NaN fails both
      // comparisons. With a maximum of 4, "4" and "2.5" pass, while "4.5", "-1" and "abc" don't. A
      // blank would count as 0 here, which is why the submit button stays disabled until each
      // field has some text.
      return !(given >= 0 && given <= maxPoints)
    })
    // Returns before the request, so nothing is submitted. Only the first wrong criterion is
    // named.
    if (wrong) return { ok: false, error: `“${wrong.name}” takes points from 0 to ${wrong.maxPoints}.` }
    // The field has already turned a comma into a point, so "2,5" arrives here as "2.5" and
    // becomes 2.5.
    const scores = Object.entries(points).map(([criterion, text]) => ({ criterion, points: Number(text) }))
    const { agreement, graderReasoning } = await education.spotCheckSubmit(checkId, scores)
    setResult({ agreement, reasoning: graderReasoning })
  })
  const skipping = useAction(async () => {
    // Awaited first: if the request fails, the form stays and shows the error, and the check
    // doesn't appear as skipped.
    await education.spotCheckSkip(checkId)
    setSkipped(true)
  })

  if (!check.value) return <ErrorLine>{check.error}</ErrorLine>
  if (isSkipped) return <p className="second">Skipped. This answer isn't offered for a check again.</p>
  const { agentId, scenarioPrompt, learnerAnswer, rubric } = check.value
  // Shared by both buttons, so that a check isn't skipped while its points are being submitted, or
  // the other way round.
  const underWay = submitting.underWay || skipping.underWay
  return (
    <section className={`decision-card ${card.card}`} aria-label="Blind check" data-tvk-work-of={STRANGERS}>
      <p className={styles.asked}>{scenarioPrompt}</p>
      <p className="caption">{nameOf(agentId)}</p>
      <p className={styles.answer}>{learnerAnswer}</p>
      {result ? (
        <Agreement {...result} />
      ) : (
        <>
          <ul className={`plain ${styles.criteria}`}>
            {rubric.criteria.map(({ name, description, maxPoints }) => (
              <li key={name}>
                <div>
                  <p className={styles.name}>{name}</p>
                  <p className="second">{description}</p>
                </div>
                <span className={`field small ${styles.points}`}>
                  <RegField
                    regId={`spotCheck.points.${checkId}.${name}`}
                    surface="spotCheck"
                    label={`Points for ${name}`}
                    inputMode="decimal"
                    value={points[name] ?? ''}
                    onChange={event =>
                      drafts.set({
                        ...drafts.get(),
                        [checkId]: { ...points, [name]: event.target.value.replace(',', '.') },
                      })
                    }
                  />
                  / {maxPoints}
                </span>
              </li>
            ))}
          </ul>
          <div className={styles.acts}>
            <WorkButton
              regId={`spotCheck.submit-my-scores.${checkId}`}
              surface="spotCheck"
              className="button"
              underWay={underWay}
              disabled={rubric.criteria.some(({ name }) => !points[name]?.trim())}
              onClick={submitting.run}
            >
              SUBMIT MY SCORES
            </WorkButton>
            <RegButton
              regId={`spotCheck.skip.${checkId}`}
              surface="spotCheck"
              className="button bare"
              disabled={underWay}
              onClick={skipping.run}
            >
              Skip
            </RegButton>
            <p className="second">HR's points and reasons come after yours.</p>
          </div>
          <ErrorLine>{submitting.error ?? skipping.error}</ErrorLine>
        </>
      )}
    </section>
  )
}

function Agreement({ agreement, reasoning }: { agreement: SpotCheckAgreement; reasoning: string }) {
  // `criteriaAgreeing` is a text such as "2/3", which the sentence below turns into "2 of 3". A
  // row is marked as apart only if the difference is more than 1: a difference of exactly 1 isn't
  // marked, 1.5 is. The verdicts are compared separately, so both can reach the same one although
  // single criteria differ.
  const { perCriterion, criteriaAgreeing, checkerVerdict, graderVerdict } = agreement
  return (
    <>
      <table className={styles.table}>
        <thead className="caption">
          <tr>
            <th />
            <th>You</th>
            <th>HR</th>
          </tr>
        </thead>
        <tbody>
          {perCriterion.map(({ criterion, checker, grader, maxPoints, absDiff }) => (
            <tr key={criterion} data-apart={absDiff > 1 || undefined}>
              <td>{criterion}</td>
              <td>
                {checker}/{maxPoints}
              </td>
              <td>
                {grader}/{maxPoints}
              </td>
            </tr>
          ))}
        </tbody>
      </table>
      <p className="second">
        {`You agree on ${criteriaAgreeing.replace('/', ' of ')} criteria. `}
        {checkerVerdict === graderVerdict
          ? `For both of you it is a ${graderVerdict}.`
          : `For you it is a ${checkerVerdict}, for HR a ${graderVerdict}.`}
      </p>
      <p className={styles.answer}>{reasoning}</p>
    </>
  )
}
