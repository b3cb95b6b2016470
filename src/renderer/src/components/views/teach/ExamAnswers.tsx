/*
 * Shows the answers of one module run as a row of tabs, with the chosen answer below. One request
 * gathers the attempts, the quiz and the mode of the spot checks, and it is handed to
 * useTeachingChanges so that it can be run again. The chosen attempt goes either to BlindCheck,
 * which keeps the points hidden, or to Attempt, which shows them with their reasons. That depends
 * on isBlind and on the check ids kept in state, which come from the attempts themselves or from
 * BlindCheck through onBegun. With no attempts the quiz takes their place.
 */
import { useEffect, useState } from 'react'
import type { CriterionScore, QuizRecord, ScenarioAttempt } from '../../../../../contract/index.ts'
import { STRANGERS } from '../../../../../contract/workOf.ts'
import { ErrorLine, RegButton, StateGlyph, useAction, useRequest } from '../../../../shared/index.ts'
import { useNames } from '../../records/useNames.ts'
import { SpotCheckCard } from '../../teaching/SpotCheckCard.tsx'
import styles from './ExamAnswers.module.css'
import { useTeachingChanges } from './useTeaching.ts'

/** The kind of an answer in words. Stored kinds can be longer, such as "remediation-held-out-a1". */
const kindOf = (kind: string) =>
  kind.includes('held-out') ? 'Decides' : kind.includes('practice') ? 'Practice' : 'Check'

/**
 * The agent's answers in its examination, with the points and reasons of the HR agent. Before there are any, its quiz. All of
 * them can quote the pages that were studied.
 */
export function ExamAnswers({ runId }: { runId: string }) {
  const read = useRequest(async () => {
    const { education } = window.tavik
    // Neither read needs the other, so they run side by side. If one fails, the whole request
    // fails.
    const [attempts, { quiz_json: quiz, curriculum_id: curriculum }] = await Promise.all([
      education.attempts(runId),
      education.moduleRunStatus(runId),
    ])
    // This has to wait for the run's status, because the curriculum's id comes from there.
    const { mode } = await education.taperStatus(curriculum)
    // A run without quiz text gives null. Text that can't be parsed fails the whole request,
    // attempts included.
    return { attempts, mode, quiz: quiz ? (JSON.parse(quiz) as QuizRecord) : null }
  }, [runId])
  useTeachingChanges(read.again)
  // The id is kept and not the attempt, so that the choice still holds when a new read brings
  // other objects.
  const [chosen, setChosen] = useState<string | null>(null)
  /**
   * By answer: the checks that were seen open here. When one is scored it is no longer listed as open, but its comparison
   * stays.
   */
  const [checks, setChecks] = useState<Readonly<Record<string, string>>>({})

  const { attempts = [], quiz = null } = read.value ?? {}
  // The user's choice comes first, then the last answer that is scored and not passed, then the
  // first of all. If the answers are passed, failed, failed and nothing is chosen, the third is
  // shown. A chosen id that is no longer in the list falls through to the same defaults.
  const shown =
    attempts.find(({ id }) => id === chosen) ??
    attempts.findLast(({ passed, isBlind }) => !passed && !isBlind) ??
    attempts[0]
  // With no answer to show, openCheck is undefined and the effect below stores nothing.
  const { id: shownId = '', openCheck } = shown ?? {}
  // One that was begun earlier stays as well.
  useEffect(() => {
    // Adds to the latest record, so that checks of other answers are kept. Nothing is removed when
    // openCheck goes away.
    if (openCheck) setChecks(known => ({ ...known, [shownId]: openCheck }))
  }, [shownId, openCheck])
  return (
    <div className={styles.answers} data-tvk-work-of={STRANGERS}>
      <ErrorLine>{read.error}</ErrorLine>
      {shown && (
        <>
          <div className={styles.attempts} role="tablist" aria-label="Answers">
            {attempts.map(attempt => (
              <RegButton
                key={attempt.id}
                regId={`teach.attempt.${attempt.id}`}
                surface="teach"
                role="tab"
                aria-selected={attempt === shown}
                className={styles.attempt}
                onClick={() => setChosen(attempt.id)}
              >
                <span className="caption">{kindOf(attempt.kind)}</span>
                <span className={styles.points}>
                  <StateGlyph state={attempt.isBlind ? 'queued' : attempt.passed ? 'done' : 'failed'} />
                  {attempt.isBlind ? 'Score it' : `${attempt.total}/${attempt.max}`}
                </span>
              </RegButton>
            ))}
          </div>
          {shown.isBlind || checks[shown.id] ? (
            <BlindCheck
              attempt={shown}
              checkId={checks[shown.id] ?? shown.openCheck}
              isAskedFor={read.value?.mode === 'required'}
              onBegun={id => setChecks({ ...checks, [shown.id]: id })}
            />
          ) : (
            <Attempt attempt={shown} />
          )}
        </>
      )}
      {!shown && quiz && <QuizText quiz={quiz} />}
      {read.value && !shown && !quiz && <p className="second">No answers yet.</p>}
    </div>
  )
}

/**
 * Shows everything that a blind check hides, so it may be rendered only for an answer that isn't
 * blind.
 */
function Attempt({ attempt }: { attempt: ScenarioAttempt }) {
  const nameOf = useNames()
  // The text is parsed while rendering and has to hold a JSON array, as the list below maps over
  // it.
  const scores: CriterionScore[] = JSON.parse(attempt.scores_json)
  return (
    <dl className={styles.said}>
      <dt />
      <dd className={styles.asked}>{attempt.scenario_prompt}</dd>
      <dt className="caption">{nameOf(attempt.author_agent_id)}</dt>
      <dd>{attempt.answer}</dd>
      <dt className="caption">{nameOf(attempt.grader_agent_id)}</dt>
      <dd>
        <ul className={`plain ${styles.scores}`}>
          {scores.map(({ criterion, points, maxPoints }) => {
            // A criterion is marked below four fifths of its points: of 10, 7 is short and 8
            // isn't. Otherwise the attribute gets undefined, because React would write a false
            // data attribute out as text.
            const isShort = points < 0.8 * maxPoints
            return (
              <li key={criterion} data-short={isShort || undefined}>
                {isShort && <StateGlyph state="failed" />}
                {criterion} {points}/{maxPoints}
              </li>
            )
          })}
        </ul>
        {attempt.grader_reasoning}
      </dd>
    </dl>
  )
}

interface BlindCheckProps {
  attempt: ScenarioAttempt
  /**
   * Undefined until a check has begun. After that the card replaces the invitation.
   */
  checkId: string | undefined
  /**
   * Changes the wording alone: the user can begin a check either way.
   */
  isAskedFor: boolean
  /**
   * Gets the id of the new check. The parent stores it under the answer and passes it back as
   * checkId.
   */
  onBegun(checkId: string): void
}

/** Lets the user score an answer before they see the points of the HR agent. */
function BlindCheck({ attempt, checkId, isAskedFor, onBegun }: BlindCheckProps) {
  // The id is reported after the start has succeeded. If it fails, the invitation stays, with the
  // error below its button.
  const starting = useAction(async () =>
    onBegun((await window.tavik.education.spotCheckStart(attempt.module_run_id)).spotCheckId),
  )
  if (checkId) return <SpotCheckCard checkId={checkId} />
  return (
    <div className={styles.blind}>
      <p className="second">
        Score this answer yourself, and see whether HR came to the same result. Until then, HR's points and
        reasons stay hidden.
      </p>
      <p className="second">
        {isAskedFor
          ? 'This is asked for until you and HR have agreed on two modules in a row.'
          : 'You and HR have agreed on two modules in a row, so this is no longer asked for.'}
      </p>
      <RegButton
        regId={`teach.score.${attempt.id}`}
        surface="teach"
        className="button small"
        disabled={starting.underWay}
        onClick={starting.run}
      >
        Score it
      </RegButton>
      <ErrorLine>{starting.error}</ErrorLine>
    </div>
  )
}

/**
 * Each part of the quiz can be missing on its own, so a quiz that broke off still shows what there
 * is.
 */
function QuizText({ quiz }: { quiz: QuizRecord }) {
  const nameOf = useNames()
  return (
    <dl className={styles.said}>
      <dt className="caption">Quiz</dt>
      <dd className={styles.asked}>{quiz.questions ?? 'No questions came.'}</dd>
      <dt className="caption">{nameOf(quiz.author)}</dt>
      <dd>{quiz.answers ?? 'No answer.'}</dd>
      <dt className="caption">{nameOf(quiz.grader)}</dt>
      <dd>{quiz.grade ?? 'Not graded.'}</dd>
    </dl>
  )
}
