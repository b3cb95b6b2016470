/*
 * Shows how an agent did in one run of its teaching: a tab for each attempt, and below the tabs
 * the chosen one with its question, answer and points. Attempts and quiz are fetched together and
 * read again when the teaching changes. The quiz is only shown while there are no attempts, and a
 * short line stands in when there is neither.
 */
import { useState } from 'react'
import type { CriterionScore, QuizRecord, ScenarioAttempt } from '../../../../../contract/index.ts'
import { StateGlyph } from '../../../../shared/icons.tsx'
import { RegButton, useRequest } from '../../../../shared/index.ts'
import { ErrorLine } from '../../controls/ErrorLine.tsx'
import styles from './Answers.module.css'
import { useTeachingChanges } from './useTeaching.ts'

/**
 * Attempts of a kind that isn't listed here are labelled “Check”.
 */
const KINDS: Readonly<Record<string, string>> = { practice: 'Practice', 'held-out': 'Decides' }

/** What the agent answered in its examination, with HR's points and reasons; before that, its quiz. */
export function Answers({ runId, learner }: { runId: string; learner: string }) {
  const read = useRequest(async () => {
    const { education } = window.tavik
    const [attempts, { quiz_json: quiz }] = await Promise.all([
      education.attempts(runId),
      education.moduleRunStatus(runId),
    ])
    // A run without a quiz gives null. The JSON is parsed within the request, so text that can't
    // be parsed makes the request fail and not the render.
    return { attempts, quiz: quiz ? (JSON.parse(quiz) as QuizRecord) : null }
  }, [runId])
  useTeachingChanges(read.again)
  // Holds the id and not the attempt, because each reading brings new objects and the choice would
  // be lost with the old ones.
  const [chosen, setChosen] = useState<string | null>(null)

  const { attempts = [], quiz = null } = read.value ?? {}
  // The user's choice comes first, then the last attempt that failed, then the first of all. If
  // the second and third of four failed, the third is shown. A chosen id that is no longer among
  // the attempts falls through in the same way.
  const shown =
    attempts.find(({ id }) => id === chosen) ?? attempts.findLast(({ passed }) => !passed) ?? attempts[0]
  return (
    <div className={styles.answers}>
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
                <span className="caption">{KINDS[attempt.kind] ?? 'Check'}</span>
                <span className={styles.points}>
                  <StateGlyph state={attempt.passed ? 'done' : 'failed'} />
                  {attempt.total}/{attempt.max}
                </span>
              </RegButton>
            ))}
          </div>
          <Attempt attempt={shown} learner={learner} />
        </>
      )}
      {!shown && quiz && <QuizText quiz={quiz} learner={learner} />}
      {read.value && !shown && !quiz && <p className="second">No answers yet.</p>}
    </div>
  )
}

function Attempt({ attempt, learner }: { attempt: ScenarioAttempt; learner: string }) {
  const scores: CriterionScore[] = JSON.parse(attempt.scores_json)
  return (
    <dl className={styles.said}>
      <dt />
      <dd className={styles.asked}>{attempt.scenario_prompt}</dd>
      <dt className="caption">{learner}</dt>
      <dd>{attempt.answer}</dd>
      <dt className="caption">HR</dt>
      <dd>
        <ul className={styles.scores}>
          {scores.map(({ criterion, points, maxPoints }) => {
            // Less than 80 % of the points counts as short: 3 of 4 is marked, while 4 of 5 is
            // exactly at the limit and isn't.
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

/**
 * The quiz can be at any stage, so each of its three parts has words of its own for when it is
 * missing.
 */
const QuizText = ({ quiz, learner }: { quiz: QuizRecord; learner: string }) => (
  <dl className={styles.said}>
    <dt className="caption">Quiz</dt>
    <dd className={styles.asked}>{quiz.questions ?? 'No questions came.'}</dd>
    <dt className="caption">{learner}</dt>
    <dd>{quiz.answers ?? 'No answer.'}</dd>
    <dt className="caption">HR</dt>
    <dd>{quiz.grade ?? 'Not graded.'}</dd>
  </dl>
)
