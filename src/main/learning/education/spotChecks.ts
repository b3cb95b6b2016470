/*
 * Has the user score an answer that HR has graded, without showing HR's points, and measures how
 * far the two are apart. A check opens on one answer with a copy of HR's points, and is closed
 * once, by scores or by a skip. The table of checks is the shared state: it decides which answers
 * must stay blind, and the submitted checks in it decide whether a curriculum still requires more
 * of them.
 */
import { randomUUID } from 'node:crypto'
import type {
  CriterionScore,
  ScenarioAttempt,
  SpotCheck,
  SpotCheckAgreement,
  SpotCheckPayload,
  TaperStatus,
} from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { db, getAppPref, setAppPref, table, value } from '../../frame/storage/index.ts'
import { approvalsChanged, indexApproval } from '../../records/approvals/index.ts'
import { isPassing } from './grading.ts'
import { moduleRunStatus } from './moduleRuns.ts'
import { getRubric, listAttempts, type StoredAttempt } from './rubrics.ts'
import { educationChanged } from './work.ts'

const checks = table<SpotCheck>('curriculum_spot_checks', {
  id: value(),
  module_run_id: value(),
  attempt_id: value(),
  rubric_id: value(),
  rubric_version: value(),
  blind: value(),
  requested_under: value(),
  checker_scores_json: value(),
  grader_scores_json: value(),
  agreement_json: value(),
  created_at: value(),
  submitted_at: value(),
  skipped_at: value(),
  skip_reason: value(),
})

/**
 * A check is open until one of the two times is set. Submitting and skipping each refuse a check
 * that has either, so at most one is ever set.
 */
const IS_OPEN = 'submitted_at IS NULL AND skipped_at IS NULL'

/** What waits for the user's scores. */
export const listOpenChecks = (): SpotCheck[] => checks.all(`WHERE ${IS_OPEN}`)

/** Earlier versions have stored answers without points that count as passed. */
export const isDegenerate = ({ total, passed }: Pick<StoredAttempt, 'total' | 'passed'>): boolean =>
  total === 0 && passed === 1

const decides = ({ kind }: StoredAttempt) => kind.includes('held-out')

/** The answer that a check takes: the last one that decided, unless HR's points for it have been seen. */
function answerToCheck(moduleRunId: string, attempts: readonly StoredAttempt[]): StoredAttempt | null {
  // Passes over degenerate answers at the end: if the last held-out answer has 0 points in total
  // but counts as passed, the one before it is taken.
  const last = attempts.findLast(attempt => decides(attempt) && !isDegenerate(attempt))
  // Once the check of this answer is submitted or skipped, the result is null. It doesn't fall
  // back to an earlier answer.
  const isSettled = checks
    .where({ module_run_id: moduleRunId, attempt_id: last?.id })
    .some(({ submitted_at, skipped_at }) => submitted_at || skipped_at)
  return last && !isSettled ? last : null
}

/** The answers of a run. What the user may check is there without HR's points, verdict and reasons. */
export function attemptsForUser(moduleRunId: string): ScenarioAttempt[] {
  const attempts = listAttempts(moduleRunId)
  // Must be chosen from this same array, since it is compared by identity below. A second call of
  // listAttempts could give equal but different objects, and HR's points would show.
  const offered = answerToCheck(moduleRunId, attempts)
  // Until an examination is over, any answer that decides may turn out to be the one to check.
  const isUnderWay = moduleRunStatus(moduleRunId).phase.kind === 'quiz-passed'
  const open = new Map(listOpenChecks().map(({ id, attempt_id }) => [attempt_id, id]))
  return attempts.map(attempt => {
    const openCheck = open.get(attempt.id)
    // The zeros for total and passed only cover the real values. Whoever reads them has to look at
    // isBlind first, or a hidden answer looks like a failed one.
    return openCheck || attempt === offered || (isUnderWay && decides(attempt))
      ? { ...attempt, scores_json: '[]', grader_reasoning: '', total: 0, passed: 0, isBlind: true, openCheck }
      : { ...attempt, isBlind: false }
  })
}

/**
 * Opens a check for a finished examination, or returns the one that is already open, so asking
 * twice adds no second check.
 */
export function spotCheckStart(moduleRunId: string): SpotCheckPayload {
  const { phase, curriculum_id } = moduleRunStatus(moduleRunId)
  if (phase.kind === 'quiz-passed') throw new ExplainedError('The examination isn’t over yet.')
  const attempt = answerToCheck(moduleRunId, listAttempts(moduleRunId))
  if (!attempt) {
    throw new ExplainedError(
      'No held-out attempt with intact scores exists for this module run.',
      'There is no answer to check: you have seen HR’s points already, or none has been given.',
    )
  }
  // answerToCheck has ruled out a settled check of this answer, so one that is found here is still
  // open.
  const [open] = checks.where({ attempt_id: attempt.id })
  if (open) return spotCheckPayload(open.id)
  // Only recorded with the check. A check can be opened under “optional” as well.
  const mode = taperStatus(curriculum_id).mode
  // The check and its entry among the approvals are stored together or not at all.
  const { id } = db.transaction(() => {
    const check = checks.insert({
      id: randomUUID(),
      module_run_id: moduleRunId,
      attempt_id: attempt.id,
      rubric_id: attempt.rubric_id,
      rubric_version: attempt.rubric_version,
      blind: 1,
      requested_under: mode,
      grader_scores_json: attempt.scores_json,
      created_at: new Date().toISOString(),
    })
    indexApproval(
      'spot-check',
      'curriculum_spot_checks',
      check.id,
      null,
      `Blind spot-check awaiting your scores (module run ${moduleRunId.slice(0, 8)})`,
    )
    return check
  })
  console.log(`[Edu:spotcheck] ${id.slice(0, 8)} opened on ${attempt.id.slice(0, 8)} — ${mode}`)
  return spotCheckPayload(id)
}

function requireCheck(id: string): SpotCheck & { readonly attempt: StoredAttempt } {
  const check = checks.get(id)
  const attempt = check && listAttempts(check.module_run_id).find(each => each.id === check.attempt_id)
  if (!check || !attempt) throw new ExplainedError('Spot check not found.')
  return { ...check, attempt }
}

/**
 * What the user sees while scoring: question, answer and criteria, but nothing of HR's points or
 * reasons.
 */
export function spotCheckPayload(id: string): SpotCheckPayload {
  const { attempt, submitted_at, rubric_id, rubric_version: version } = requireCheck(id)
  return {
    spotCheckId: id,
    agentId: attempt.author_agent_id,
    scenarioPrompt: attempt.scenario_prompt,
    learnerAnswer: attempt.answer,
    rubric: { version, criteria: getRubric(rubric_id)?.criteria ?? [] },
    blind: submitted_at === null,
  }
}

type Points = Pick<CriterionScore, 'criterion' | 'points'>

/** Takes the user's scores, and only then tells HR's. */
export function spotCheckSubmit(id: string, given: readonly Points[]) {
  const { attempt, submitted_at, skipped_at, grader_scores_json } = requireCheck(id)
  if (submitted_at) throw new ExplainedError('Already submitted — a blind check cannot be re-scored.')
  if (skipped_at)
    throw new ExplainedError('Already skipped.', 'You have skipped this check and seen HR’s points.')
  const graderScores: CriterionScore[] = JSON.parse(grader_scores_json)
  // Worked out before anything is stored, so the check stays open if this throws.
  const agreement = agreementOf(given, graderScores, attempt.passed === 1)
  // Keeps the scores as they were given. The limits that agreementOf sets apply only to the
  // comparison.
  checks.update(id, {
    checker_scores_json: JSON.stringify(given),
    agreement_json: JSON.stringify(agreement),
    submitted_at: new Date().toISOString(),
  })
  const { normalisedMAD, verdictAgreement, meetsThreshold } = agreement
  console.log(
    `[Edu:spotcheck] ${id.slice(0, 8)} MAD=${normalisedMAD} verdicts agree=${verdictAgreement} meets=${meetsThreshold}`,
  )
  settled()
  return { agreement, graderScores, graderReasoning: attempt.grader_reasoning }
}

export const thousandths = (share: number) => Math.round(1000 * share) / 1000

/**
 * With two criteria of 4 points each, 3 and 4 from the user and 4 and 4 from HR, the differences
 * are 1/4 and 0, and their mean is 0.125. That is within the usual 0.15, so the threshold is met
 * if the verdicts agree, too.
 */
function agreementOf(
  given: readonly Points[],
  grader: readonly CriterionScore[],
  graderPassed: boolean,
): SpotCheckAgreement {
  // HR's criteria set the list. A criterion that the user left out counts as 0, an unknown one is
  // ignored, and points are kept between 0 and the maximum: 7 of 5 becomes 5.
  const own = grader.map(({ criterion, maxPoints }) => {
    const same = given.find(each => each.criterion.toLowerCase() === criterion.toLowerCase())
    return { criterion, points: Math.min(Math.max(same?.points ?? 0, 0), maxPoints), maxPoints }
  })
  const perCriterion = grader.map(({ criterion, points, maxPoints }, index) => {
    const checker = own[index]?.points ?? 0
    return { criterion, checker, grader: points, maxPoints, absDiff: Math.abs(checker - points) }
  })
  // Each difference is a share of its own maximum, so a criterion with many points weighs no more
  // than one with few.
  const apart = perCriterion.reduce((sum, { absDiff, maxPoints }) => sum + absDiff / maxPoints, 0)
  // Without criteria this divides 0 by 1 instead of 0 by 0, and gives 0 rather than NaN.
  const normalisedMAD = thousandths(apart / (perCriterion.length || 1))
  const verdict = (passed: boolean): 'pass' | 'fail' => (passed ? 'pass' : 'fail')
  // The user's verdict is worked out from their points, while HR's is the one stored with the
  // answer.
  const [checkerVerdict, graderVerdict] = [verdict(isPassing(own)), verdict(graderPassed)]
  const threshold = madThreshold()
  const verdictAgreement = checkerVerdict === graderVerdict
  return {
    definitions:
      'per-criterion MAD = mean(|checker-grader| / maxPoints); a criterion agrees when |diff| <= 1 point (ties agree); verdict rule for the checker mirrors the grader (>=80% of max and no zero criterion)',
    perCriterion,
    normalisedMAD,
    criteriaAgreeing: `${perCriterion.filter(({ absDiff }) => absDiff <= 1).length}/${perCriterion.length}`,
    checkerVerdict,
    graderVerdict,
    verdictAgreement,
    threshold,
    meetsThreshold: normalisedMAD <= threshold && verdictAgreement,
    validityNote:
      "A stand-in checker verifies the MECHANISM only; real calibration is the user's own blind grading.",
  }
}

/**
 * A skip settles the answer for good: it can't be checked again, and this check no longer hides
 * HR's points. It has no agreement, so taperStatus leaves it out.
 */
export function spotCheckSkip(id: string, reason?: string): { skipped: true } {
  const { submitted_at, skipped_at } = requireCheck(id)
  if (submitted_at) throw new ExplainedError('Already submitted — cannot skip a scored check.')
  if (skipped_at) throw new ExplainedError('Already skipped.')
  checks.update(id, { skipped_at: new Date().toISOString(), skip_reason: reason || null })
  console.log(
    `[Edu:spotcheck] ${id.slice(0, 8)} SKIPPED${reason ? ` — ${reason}` : ''} (not scored, not counted toward agreement)`,
  )
  settled()
  return { skipped: true }
}

function settled(): void {
  approvalsChanged()
  educationChanged()
}

export const getCheck = (id: string): SpotCheck | null => checks.get(id)

/** Of all runs of a curriculum, the oldest first. */
export const listSpotChecks = (curriculumId: string): SpotCheck[] =>
  checks.all(
    `WHERE module_run_id IN (SELECT id FROM curriculum_module_runs WHERE curriculum_id = ?)
     ORDER BY created_at, rowid`,
    [curriculumId],
  )

const THRESHOLD = 'spotcheck_mad_threshold'
const USUAL_THRESHOLD = 0.15

/**
 * A stored 0 counts and demands equal points. Only a missing or unreadable value gives the usual
 * threshold.
 */
export function madThreshold(): number {
  const stored = Number.parseFloat(getAppPref(THRESHOLD) ?? '')
  return Number.isFinite(stored) ? stored : USUAL_THRESHOLD
}

export const setMadThreshold = (threshold: number): void => setAppPref(THRESHOLD, String(threshold))

const ENOUGH_MODULES = 2

/** After two modules in a row on which the user and HR agree, checks are no longer asked for. */
export function taperStatus(curriculumId: string): TaperStatus {
  const threshold = madThreshold()
  // One row for each module that has a submitted check: the latest one over all its runs, in the
  // order of the modules. An older check of the same module no longer matters.
  const latest = db.all<{ agreement: string }>(
    `SELECT agreement_json AS agreement FROM (
       SELECT c.agreement_json, m.module_order, row_number() OVER (
         PARTITION BY m.id ORDER BY julianday(c.submitted_at) DESC, c.rowid DESC) AS place
       FROM curriculum_spot_checks c
       JOIN curriculum_module_runs r ON r.id = c.module_run_id JOIN curriculum_modules m ON m.id = r.module_id
       WHERE r.curriculum_id = ? AND c.submitted_at IS NOT NULL)
     WHERE place = 1 ORDER BY module_order`,
    [curriculumId],
  )
  // A miss sets the count back to 0, so what remains is the row at the end: met, missed, met, met
  // gives 2, but met, met, missed gives 0. It compares with today's threshold, not the one stored
  // in the agreement, so a new threshold also changes how past checks count.
  const streak = latest.reduce((count, { agreement }) => {
    const { normalisedMAD, verdictAgreement }: SpotCheckAgreement = JSON.parse(agreement)
    return normalisedMAD <= threshold && verdictAgreement ? count + 1 : 0
  }, 0)
  const mode = streak >= ENOUGH_MODULES ? 'optional' : 'required'
  const rule = `(MAD <= ${threshold} AND verdict agreement)`
  return {
    mode,
    ruleFired:
      mode === 'optional'
        ? `two consecutive modules' latest checks met the threshold ${rule} — spot-checks are now OPTIONAL; the user can still request one`
        : `fewer than two consecutive modules meet the threshold ${rule} — spot-checks REQUIRED`,
    consecutiveModulesMeeting: streak,
    modulesChecked: latest.length,
    threshold,
  }
}
