/*
 * Ends a curriculum and keeps a record of what the agent has shown by then. A module that can't be
 * studied is first settled by a run that is only declared, and a curriculum closes once the newest
 * counting run of each module on the chosen path is settled. Closing turns those runs into a scope
 * in words, a rubric score and the agreement with human checks, and stores them as one row in the
 * same transaction as the new status and the request for trust. The skill, the defect rate and the
 * open trust proposals all start from that row. The time of graduation ties them together, as
 * later tasks and trust decisions are compared with it.
 */
import { randomUUID } from 'node:crypto'
import type {
  AgreementStats,
  Curriculum,
  DefectRateReport,
  GraduationEvidence,
  GraduationNumbers,
  GraduationResult,
  ModuleStanding,
  NarrowedScope,
  SettledModule,
  SpotCheckAgreement,
} from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { DEFAULT_WS_ID, db, json, table, value } from '../../frame/storage/index.ts'
import { indexApproval } from '../../records/approvals/index.ts'
import { NO_STUDY } from '../../records/tasks/index.ts'
import { insertTrustEvidence } from '../../records/trust/index.ts'
import { moduleAt, requireCurriculum, setGraduated } from './curricula.ts'
import { addModuleRun, graduationPreconditions, listRuns, moduleRunStatus } from './moduleRuns.ts'
import { listAttempts, type StoredAttempt } from './rubrics.ts'
import { phaseOf } from './runPhase.ts'
import { isDegenerate, listSpotChecks, thousandths } from './spotChecks.ts'
import { educationChanged } from './work.ts'

/**
 * One row per graduation. Scope, numbers and evidence are kept as JSON, so they stay as they were
 * on that day even if runs or attempts change afterwards.
 */
export interface Graduation {
  readonly id: string
  readonly curriculum_id: string
  readonly scope: NarrowedScope
  readonly numbers: GraduationNumbers
  readonly evidence: GraduationEvidence
  /**
   * An ISO time in UTC. The defect rate counts tasks created after it, and a trust decision
   * settles the proposal only if it is no older.
   */
  readonly graduated_at: string
}

const graduations = table<Graduation>('curriculum_graduations', {
  id: value(),
  curriculum_id: value(),
  scope: json('scope_json'),
  numbers: json('numbers_json'),
  evidence: json('evidence_json'),
  graduated_at: value(),
})

/**
 * Null means that the curriculum hasn't graduated. If two rows have the same time, the one
 * inserted later wins by its rowid.
 */
export const latestGraduation = (curriculumId: string): Graduation | null =>
  graduations.first('WHERE curriculum_id = ? ORDER BY graduated_at DESC, rowid DESC LIMIT 1', [curriculumId])

/** The modules of a curriculum as they stood at its graduation. */
export const settledModules = ({ evidence }: Graduation): SettledModule[] =>
  evidence.moduleRuns.map(({ order, runId, state }) => ({ order, runId, phase: phaseOf(state) }))

/** Settles a module that can't be run, with the reason. */
export function declareModuleNotRun(curriculumId: string, moduleOrder: number, reason: string) {
  const module = moduleAt(requireCurriculum(curriculumId), moduleOrder)
  if (!module) throw new ExplainedError('Module not found on the chosen path.')
  // The list starts with the newest run, whichever module it belongs to. The new row needs a
  // workflow, a run and two agents, and a module that was not run has none of its own.
  const [known] = listRuns(curriculumId)
  if (!known) {
    throw new ExplainedError(
      'No module of this curriculum has run yet — run (or start) at least one module before declaring another not-run.',
    )
  }
  const { workflow_id, run_id, learner_agent_id, hr_agent_id } = known
  // The phase of a run is read from this text, so the words at its start matter. The reason in
  // brackets comes back word for word in the scope. As the status isn't 'running', moduleRunStatus
  // records no quiz here, although the borrowed run has tasks.
  const status = `not-run (${reason})`
  // Both rows are written or neither, so no module is settled without a trace in the trust
  // evidence.
  const { id } = db.transaction(() => {
    insertTrustEvidence({
      workspaceId: DEFAULT_WS_ID,
      actionCategory: 'curriculum-module-not-run',
      agentId: learner_agent_id,
      decision: 'approved',
      context: { curriculumId, moduleTitle: module.title, reason },
    })
    // As the newest run of its module, this row is the one that moduleState goes by from now on.
    return addModuleRun({
      curriculum_id: curriculumId,
      module_id: module.id,
      workflow_id,
      run_id,
      learner_agent_id,
      hr_agent_id,
      ingestion_json: '[]',
      status,
    })
  })
  console.log(`[Edu:grad] module "${module.title}" declared not run — ${reason}`)
  educationChanged()
  return { moduleRunId: id, status }
}

/** Closes a curriculum of which every module is settled: what its agent has shown, what not, and how that is known. */
export function graduate(curriculumId: string): GraduationResult {
  // Throws by itself if the curriculum isn't ratified, so only unsettled modules are left to
  // handle below.
  const { ok, states, blocking } = graduationPreconditions(curriculumId)
  if (!ok) {
    // A module without a counting run is named too, as in: module 2 "Basics" is 'no-run'.
    const open = blocking
      .map(({ order, title, state }) => `module ${order} "${title}" is '${state}'`)
      .join('; ')
    throw new ExplainedError(
      `GRADUATION REJECTED — non-terminal module(s): ${open}. Every module must be passed, failed-with-a-recorded-choice, or declared not-run. Nothing is implicitly skipped.`,
    )
  }
  const curriculum = requireCurriculum(curriculumId)
  // Each module brings in only the run that settled it, so attempts from superseded runs don't
  // reach the score. With every module settled, each standing has a run id, and the empty string
  // is there for the type.
  const deciding = states.flatMap(({ runId }) => listAttempts(runId ?? '')).filter(decides)
  // Degenerate attempts stay out of the score, but their ids and their number are recorded, so
  // that the exclusion can be seen.
  const [excluded, counted] = [deciding.filter(isDegenerate), deciding.filter(each => !isDegenerate(each))]
  const scope = scopeOf(curriculum, states)
  // Taken once and used for the row, the result and the start of the defect rate, which must agree
  // to the millisecond.
  const graduated_at = new Date().toISOString()
  const numbers: GraduationNumbers = {
    rubricScore: rubricScore(counted, excluded.length),
    humanAgreement: humanAgreement(curriculumId),
    postGraduationDefectRate: {
      value: null,
      display: NOT_MEASURED,
      definition:
        'a completed task by the learner agent AFTER graduated_at that the user flags incorrect (tasks:flagIncorrect) or rejects via the trust-outcome pathway (recordTaskOutcome rejection)',
      accruesFrom: graduated_at,
      accrualSource:
        'tasks table (flagged) + trust-evidence outcome records, filtered to the learner agent and tasks created after graduated_at',
    },
  }
  // Copies the state of each run as text. settledModules derives the phases from this copy, not
  // from the runs as they are later.
  const evidence: GraduationEvidence = {
    moduleRuns: states.map(({ order, runId, state }) => ({ order, runId: runId ?? '', state })),
    heldOutAttemptIds: counted.map(({ id }) => id),
    excludedAttemptIds: excluded.map(({ id }) => id),
    rubricVersions: [...new Set(counted.map(({ rubric_version }) => rubric_version))],
    spotCheckCount: numbers.humanAgreement.allChecks.checks,
  }
  // One such module is enough: four passed and one declared not-run give
  // 'graduated-narrowed-scope'.
  const isNarrowed = states.some(({ kind }) => kind === 'not-run' || kind === 'narrowed')
  const status = isNarrowed ? 'graduated-narrowed-scope' : 'graduated'
  const graduationId = randomUUID()
  // Record, status, evidence and request belong together. If one of them fails, the curriculum
  // stays ratified and can be closed again.
  db.transaction(() => {
    graduations.insert({
      id: graduationId,
      curriculum_id: curriculumId,
      scope,
      numbers,
      evidence,
      graduated_at,
    })
    setGraduated(curriculumId, status)
    // The action differs from the 'graduation-trust-proposal' that listTrustProposals looks for,
    // so this entry doesn't settle the proposal.
    insertTrustEvidence({
      workspaceId: DEFAULT_WS_ID,
      actionCategory: 'curriculum-graduation',
      agentId: curriculum.agent_id,
      decision: 'approved',
      context: { curriculumId, graduationId, status, scope, excludedDegenerateAttempts: excluded.length },
    })
    // Filed under the id of the curriculum rather than the graduation, which is also the id that
    // listTrustProposals returns.
    indexApproval(
      'graduation-trust-proposal',
      'curriculum_graduations',
      curriculumId,
      null,
      `Graduation trust proposal (${status}) awaiting ratification`,
    )
  })
  console.log(
    `[Edu:grad] curriculum ${curriculumId.slice(0, 8)} → ${status} — rubric score ${numbers.rubricScore.value}, ${evidence.spotCheckCount} check(s), defect rate not yet measured`,
  )
  educationChanged()
  return { graduationId, status, scope, numbers, evidence, graduatedAt: graduated_at }
}

/**
 * Matches a part of the word, so every kind that contains 'held-out' counts.
 */
const decides = ({ kind }: StoredAttempt) => kind.includes('held-out')

/**
 * Needs at least one value, since an empty list would give 0 / 0. Both callers check the length
 * first.
 */
const mean = (values: readonly number[]) => thousandths(values.reduce((a, b) => a + b, 0) / values.length)

/**
 * Each attempt weighs the same, whatever its maximum: 8 of 10 and 3 of 5 average 0.8 and 0.6 to
 * 0.7. Without counted attempts the value is null, which differs from a score of 0.
 */
const rubricScore = (
  counted: readonly StoredAttempt[],
  excluded: number,
): GraduationNumbers['rubricScore'] => ({
  value: counted.length > 0 ? mean(counted.map(({ total, max }) => total / max)) : null,
  basis: `mean(total/max) over ${counted.length} held-out-kind attempts from the terminal evidence runs only (superseded/fixture runs excluded)`,
  excludedDegenerateAttempts: excluded,
  exclusionReason:
    'total=0-with-pass rows from an earlier grade-mapping defect (locked records) — averaging them would corrupt the score',
})

function humanAgreement(curriculumId: string): GraduationNumbers['humanAgreement'] {
  // A check without a recorded agreement, or whose attempt isn't found in its run, is left out of
  // all the figures.
  const submitted = listSpotChecks(curriculumId).flatMap(({ agreement_json, module_run_id, attempt_id }) => {
    const attempt = listAttempts(module_run_id).find(({ id }) => id === attempt_id)
    return agreement_json && attempt
      ? [{ agreement: JSON.parse(agreement_json) as SpotCheckAgreement, isDefect: isDegenerate(attempt) }]
      : []
  })
  const sound = submitted.filter(({ isDefect }) => !isDefect)
  // Verdicts count as 1 or 0, so three matches in four checks give a rate of 0.75. Without checks
  // the means are absent rather than 0.
  const stats = (checks: typeof submitted): AgreementStats =>
    checks.length === 0
      ? { checks: 0 }
      : {
          checks: checks.length,
          meanNormalisedMAD: mean(checks.map(({ agreement }) => agreement.normalisedMAD)),
          verdictAgreementRate: mean(checks.map(({ agreement }) => Number(agreement.verdictAgreement))),
        }
  return {
    allChecks: stats(submitted),
    excludingDefectExposureChecks: stats(sound),
    defectExposureChecks: submitted.length - sound.length,
    defectExposureNote:
      'checks graded against degenerate attempt rows measured the defect, not rubric agreement — reported separately, never silently dropped',
    validityNote:
      "stand-in checker to date — mechanism verification only; real calibration accrues from the user's own blind grading",
  }
}

/** What the agent has shown and what not, module by module. For a narrowed one, the user has written it themselves. */
function scopeOf(curriculum: Curriculum, states: readonly ModuleStanding[]): NarrowedScope {
  const lines = (kind: ModuleStanding['kind'], more: (standing: ModuleStanding) => string = () => '') =>
    states
      .filter(standing => standing.kind === kind)
      .map(standing => `module ${standing.order} "${standing.title}"${more(standing)}`)
  // Null if the user's words are missing, and the callers then put their own text in place of
  // them.
  const narrowed = ({ runId }: ModuleStanding): NarrowedScope | null =>
    JSON.parse(moduleRunStatus(runId ?? '').narrow_scope_json ?? 'null')
  // The first two objectives are enough for a line: a, b and c become "a · b".
  const objectives = ({ order }: ModuleStanding) =>
    (JSON.parse(moduleAt(curriculum, order)?.objectives_json ?? '[]') as string[]).slice(0, 2).join(' · ')

  // A narrowed module appears here and among the missing ones, each time with the half that fits.
  const shown = [
    ...lines('passed', ({ state }) => ` (${state})`),
    ...lines('narrowed', standing => ` (${narrowed(standing)?.demonstrated ?? 'in part'})`),
  ]
  // The state already holds the reason, as in: module 3 "Practice" — not-run (no device);
  // objectives not demonstrated: a · b.
  const missing = [
    ...lines('not-run', each => ` — ${each.state}; objectives not demonstrated: ${objectives(each)}`),
    ...lines('narrowed', each => ` — ${each.state}: ${narrowed(each)?.notDemonstrated ?? ''}`),
  ]
  return { demonstrated: shown.join('; '), notDemonstrated: missing.join('; ') || '(none)' }
}

/**
 * Stored with the graduation and also used by the later report while no task has been finished.
 */
const NOT_MEASURED = 'not yet measured (0 tasks since graduation)'

/** How many of an agent's tasks the user has flagged since it graduated. */
export function defectRate(curriculumId: string): DefectRateReport {
  const since = latestGraduation(curriculumId)?.graduated_at
  if (!since) return { display: 'not graduated — defect rate does not exist yet' }
  const { agent_id } = requireCurriculum(curriculumId)
  // Only finished tasks that were created after the graduation count, so work begun earlier
  // doesn't change the rate.
  const { tasks = 0, flagged = 0 } =
    db.get<{ tasks: number; flagged: number }>(
      `SELECT count(*) AS tasks, count(*) FILTER (WHERE flagged) AS flagged FROM tasks
       WHERE agent_id = ? AND status = 'done' AND created_at > ? AND ${NO_STUDY}`,
      [agent_id, since],
    ) ?? {}
  // Keeps the division below from 0 / 0, and tells an unmeasured rate from a rate of 0.
  if (tasks === 0) return { value: null, display: NOT_MEASURED, since }
  // With 8 tasks of which 2 are flagged, the share is 0.25.
  return { value: thousandths(flagged / tasks), tasksSinceGraduation: tasks, flagged, since }
}

/** Graduations after which the user hasn't said yet how far they trust the agent. */
export const listTrustProposals = (): { readonly id: string }[] =>
  db.all(
    `SELECT DISTINCT curriculum_id AS id FROM curriculum_graduations AS g WHERE NOT EXISTS (
       SELECT 1 FROM trust_evidence_log WHERE workspace_id = ? AND action_category = 'graduation-trust-proposal'
         AND json_extract(context, '$.curriculumId') = g.curriculum_id AND created_at >= g.graduated_at)`,
    [DEFAULT_WS_ID],
  )
