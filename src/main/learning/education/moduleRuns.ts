import { randomUUID } from 'node:crypto'
import type {
  CurriculumModule,
  EducationOverview,
  GraduationReadiness,
  ModuleRun,
  ModuleStanding,
  QuizRecord,
  RunPhase,
  Task,
} from '../../../contract/index.ts'
import { getWorkflowRun } from '../../agentWork/workflows/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { db, table, value } from '../../frame/storage/index.ts'
import { getWorkflowRunTasks } from '../../records/tasks/index.ts'
import { requireCurriculum } from './curricula.ts'
import { phaseInSql, phaseOf } from './runPhase.ts'
import { educationChanged } from './work.ts'

type StoredRun = Omit<
  ModuleRun,
  'phase' | 'engineRunStatus' | 'pausedTaskIds' | 'current' | 'pendingDecision' | 'problem'
>

const runs = table<StoredRun>('curriculum_module_runs', {
  id: value(),
  curriculum_id: value(),
  module_id: value(),
  workflow_id: value(),
  run_id: value(),
  learner_agent_id: value(),
  hr_agent_id: value(),
  ingestion_json: value(),
  quiz_json: value(),
  digest_json: value(),
  narrow_scope_json: value(),
  status: value(),
  created_at: value(),
  completed_at: value(),
})

/** The steps of a study by their order. After the verdict, one of the two last ones says what it was. */
export const STEP = { questions: 2, answers: 3, grade: 4, verdict: 5, pass: 6, fail: 7 } as const

type NewRun = Omit<
  StoredRun,
  'id' | 'status' | 'quiz_json' | 'digest_json' | 'narrow_scope_json' | 'completed_at' | 'created_at'
> &
  Partial<Pick<StoredRun, 'id' | 'status' | 'digest_json'>>

export const addModuleRun = (run: NewRun): StoredRun =>
  runs.insert({ id: randomUUID(), ...run, created_at: new Date().toISOString() })

export function setRunStatus(id: string, status: string, narrow_scope_json?: string): void {
  runs.update(id, { status, narrow_scope_json })
  educationChanged()
}

/**
 * Settles the earlier runs of a module that is studied again. If one of them was failed, the user would be asked about
 * it as soon as the later run no longer counts.
 */
export function supersedeEarlier(id: string): void {
  db.run(
    `UPDATE curriculum_module_runs AS earlier SET status = 'superseded (with a later run; was: ' || earlier.status || ')'
     FROM curriculum_module_runs AS run
     WHERE run.id = ? AND earlier.module_id = run.module_id AND earlier.rowid < run.rowid
       AND ${phaseInSql.counts('earlier.status')} AND NOT ${phaseInSql.isPassed('earlier.status')}`,
    [id],
  )
}

export const listRuns = (curriculum_id: string): StoredRun[] =>
  runs.where({ curriculum_id }, 'ORDER BY julianday(created_at) DESC, rowid DESC')

/** A run as it is now, with what it waits for. The first look after the end of its study notes how the quiz went. */
export function moduleRunStatus(id: string): ModuleRun {
  const stored = runs.get(id)
  if (!stored) throw new ExplainedError('Module run not found.')
  const tasks = getWorkflowRunTasks(stored.run_id)
  const engine = getWorkflowRun(stored.run_id)
  // Once its workflow was deleted, the tasks still know whether it had come to a verdict.
  const isOver = engine ? hasEnded(engine.status) : verdictIn(tasks) !== undefined
  const run = isOver && stored.status === 'running' ? recordQuiz(stored, tasks) : stored
  const undecided = tasks.find(({ status }) => status === 'paused_decision')
  return {
    ...run,
    phase: phaseOf(run.status),
    engineRunStatus: engine?.status ?? 'unknown',
    pausedTaskIds: tasks.filter(({ status }) => status === 'paused_approval').map(({ id }) => id),
    current: currentIn(tasks),
    pendingDecision: undecided ? { taskId: undecided.id, branch: undecided.meta.step?.branch ?? '' } : null,
    problem: problemOf(run, tasks, engine !== null),
  }
}

const hasEnded = (status: string) => status === 'completed' || status === 'failed'

function currentIn(tasks: readonly Task[]): ModuleRun['current'] {
  const at = (...statuses: readonly Task['status'][]) => tasks.find(({ status }) => statuses.includes(status))
  const task = at('running') ?? at('paused_approval', 'paused_decision')
  if (!task) return null
  const step = task.waitsFor ?? task.meta.step?.study?.part ?? ''
  return { taskId: task.id, step, since: task.status === 'running' ? task.startedAt : null }
}

function recordQuiz(run: StoredRun, tasks: readonly Task[]): StoredRun {
  const { id, learner_agent_id: author, hr_agent_id: grader } = run
  const resultOf = (order: number) =>
    tasks.find(({ workflowStepOrder, status }) => workflowStepOrder === order && status === 'done')?.result ??
    null
  const said = resultOf(STEP.verdict)?.trim().split('\n', 1)[0]?.trim().toLowerCase() ?? null
  const verdict = whyBlank(tasks) ? null : (verdictIn(tasks) ?? said)
  const quiz: QuizRecord = {
    questions: resultOf(STEP.questions),
    answers: resultOf(STEP.answers),
    grade: resultOf(STEP.grade),
    verdict,
    author,
    grader,
    graderNote: `Grader ${grader.slice(0, 8)} (HR) graded learner ${author.slice(0, 8)}'s answers — verdict: ${verdict}`,
    note: 'hygiene gate only — NOT the graduation criterion',
  }
  const status = verdict === 'pass' ? 'quiz-passed' : verdict === 'fail' ? 'quiz-failed' : 'inconclusive'
  console.log(`[Edu] module run ${id.slice(0, 8)} finalized: ${status}`)
  const completed_at = new Date().toISOString()
  const recorded = runs.update(id, { quiz_json: JSON.stringify(quiz), status, completed_at })
  // This look has changed the run, and other parts of the page, such as the list of modules, don't know it yet.
  educationChanged()
  return recorded ?? run
}

/**
 * Why a quiz doesn't count: without questions or answers it shows nothing, though a lenient grader would let it pass.
 */
function whyBlank(tasks: readonly Task[]): string | null {
  const isSkipped = tasks.some(
    ({ workflowStepOrder: order, status, error }) =>
      (order === STEP.questions || order === STEP.answers) && status === 'cancelled' && !error,
  )
  return isSkipped ? 'You skipped a part of the quiz that it can’t do without. Study the module again.' : null
}

/** The user may have decided otherwise than HR: the run went where they sent it. */
function verdictIn(tasks: readonly Task[]): 'pass' | 'fail' | undefined {
  const has = (order: number) => tasks.some(({ workflowStepOrder }) => workflowStepOrder === order)
  if (has(STEP.pass)) return 'pass'
  return has(STEP.fail) ? 'fail' : undefined
}

function problemOf({ status }: StoredRun, tasks: readonly Task[], isThere: boolean): string | null {
  if (status === 'running' && !isThere) return 'The workflow of this run was deleted. Study the module again.'
  if (status !== 'inconclusive') return null
  const failed = tasks.find(task => task.status === 'error')
  return (
    whyBlank(tasks) ??
    failed?.error ??
    'The study was cancelled before the quiz was graded. Study the module again.'
  )
}

/** What a module is settled with; null while something is left to do for it. */
const settledBy = ({ kind }: RunPhase) =>
  kind === 'passed' || kind === 'not-run' || kind === 'narrowed' ? kind : null

const COUNTS = phaseInSql.counts('status')

/** How far an agent is with a module: what the newest run says, without those that no longer count. */
export function moduleState({ id, module_order, title, practice_tier }: CurriculumModule): ModuleStanding {
  const [newest] = db.all<{ id: string }>(
    `SELECT id FROM curriculum_module_runs
     WHERE module_id = ? AND ${COUNTS}
     ORDER BY julianday(created_at) DESC, rowid DESC LIMIT 1`,
    [id],
  )
  const about = { order: module_order, title, practiceTier: practice_tier }
  if (!newest)
    return { ...about, state: 'no-run', runId: null, terminal: false, kind: 'missing', phase: null }
  const { status: state, phase } = moduleRunStatus(newest.id)
  const kind = settledBy(phase)
  return { ...about, state, runId: newest.id, terminal: kind !== null, kind: kind ?? 'in-progress', phase }
}

/** What still stands between an agent and the end of its curriculum. */
export function graduationPreconditions(curriculumId: string): GraduationReadiness {
  const { status, chosen_path, modules } = requireCurriculum(curriculumId)
  if (status !== 'ratified') {
    throw new ExplainedError(`Graduation requires a ratified curriculum — status is '${status}'.`)
  }
  const states = modules.filter(({ path_label }) => path_label === chosen_path).map(moduleState)
  const blocking = states.filter(({ terminal }) => !terminal)
  return { ok: blocking.length === 0, states, blocking }
}

/** Runs in which an agent has failed for good, and the user hasn't said yet how it goes on. */
export const listExhausted = (): Pick<StoredRun, 'id' | 'status'>[] =>
  db.all(
    `SELECT id, status FROM curriculum_module_runs AS failed
     WHERE ${phaseInSql.isExhausted('status')} AND id = (
       SELECT id FROM curriculum_module_runs
       WHERE module_id = failed.module_id AND ${COUNTS} ORDER BY julianday(created_at) DESC, rowid DESC LIMIT 1)`,
  )

/** The newest run of a module, with the state of its workflow. */
interface Latest {
  readonly id: string
  readonly status: string
  readonly engine: string | null
  readonly asks: 0 | 1
}

type OverviewRow = Omit<EducationOverview, 'modules' | 'terminal' | 'at'> & { readonly latest: string }

/** Every curriculum in one line, the newest first. */
export const listOverview = (): EducationOverview[] =>
  db
    .all<OverviewRow>(
      `SELECT id, agent_id, domain, status, chosen_path, created_at, ratified_at,
         (SELECT max(graduated_at) FROM curriculum_graduations WHERE curriculum_id = c.id) AS graduated_at,
         (SELECT count(DISTINCT path_label) FROM curriculum_modules WHERE curriculum_id = c.id) AS paths,
         iif(c.status = 'ratified', max(c.ratified_at,
           coalesce((SELECT max(coalesce(tasks.completed_at, started_at, tasks.created_at))
             FROM curriculum_module_runs AS run JOIN tasks ON workflow_run_id = run.run_id
             WHERE curriculum_id = c.id), ''),
           coalesce((SELECT max(answer.created_at)
             FROM curriculum_module_runs AS run JOIN curriculum_scenario_attempts AS answer ON module_run_id = run.id
             WHERE curriculum_id = c.id), '')), NULL) AS worked_at,
         (SELECT json_group_array(json_object(
             'id', run.id, 'status', run.status, 'engine', engine.status,
             'asks', run.status = 'running' AND EXISTS (SELECT 1 FROM tasks
               WHERE workflow_run_id = run.run_id AND tasks.status IN ('paused_approval', 'paused_decision'))))
          FROM curriculum_modules AS m
          LEFT JOIN curriculum_module_runs AS run ON run.id = (
            SELECT id FROM curriculum_module_runs
            WHERE module_id = m.id AND ${COUNTS} ORDER BY julianday(created_at) DESC, rowid DESC LIMIT 1)
          LEFT JOIN workflow_runs AS engine ON engine.id = run.run_id
          WHERE m.curriculum_id = c.id AND path_label = c.chosen_path) AS latest
       FROM curricula AS c ORDER BY created_at DESC, rowid DESC`,
    )
    .map(({ latest, ...curriculum }) => {
      const modules: (Latest | Record<keyof Latest, null>)[] = JSON.parse(latest)
      const runs = modules.filter(run => run.id !== null).map(upToDate)
      const terminal = runs.filter(({ status }) => settledBy(phaseOf(status))).length
      return { ...curriculum, modules: modules.length, terminal, at: placeOf(runs) }
    })

/** If a study has ended since anybody last looked at its run, its quiz is recorded now. */
const upToDate = (run: Latest): Latest =>
  run.status === 'running' && (run.engine === null || hasEnded(run.engine))
    ? { ...run, status: moduleRunStatus(run.id).status }
    : run

function placeOf(runs: readonly Latest[]): EducationOverview['at'] {
  const studies = runs.filter(({ status, engine }) => status === 'running' && engine)
  if (studies.some(({ asks }) => asks)) return 'approval'
  if (studies.length > 0) return 'study'
  return runs.some(({ status }) => phaseOf(status).kind === 'exhausted') ? 'choice' : null
}
