import type { CostEstimate, CurriculumModule, PathEstimate } from '../../../contract/index.ts'
import { db } from '../../frame/storage/index.ts'
import { phaseInSql } from './runPhase.ts'

/**
 * The requests to models that one module takes: the digest, six steps of study and quiz, the scenarios, and for each of
 * the four an answer and its grading.
 */
const CALLS_PER_MODULE = 16
const SAMPLED_TASKS = 50
const USD_PER_MILLION = 6

type Counted = Pick<CurriculumModule, 'path_label' | 'practice_tier'>

/** What a curriculum is likely to cost in each of its ways, of which only one is taken. */
export function estimateFor(modules: readonly Counted[]): CostEstimate {
  const estimate = (some: readonly Counted[]) =>
    costEstimateFromTelemetry(some.filter(({ practice_tier }) => practice_tier === 3).length, some.length)
  const ways = Map.groupBy(modules, ({ path_label }) => path_label)
  return {
    ...estimate(modules),
    paths: Object.fromEntries([...ways].map(([label, own]) => [label, estimate(own)])),
  }
}

/** What teaching so many modules is likely to cost, going by what this workspace has used so far. */
export function costEstimateFromTelemetry(tier3Modules: number, totalModules: number): PathEstimate {
  const practice = practiceUsage()
  const text = taskUsage()
  const finished = finishedModules()
  const perModule = finished?.perModule ?? (text.mean === null ? null : CALLS_PER_MODULE * text.mean)

  const estimatedTextTokens = perModule === null ? null : Math.round(totalModules * perModule)
  const practiceTokens = Math.round(tier3Modules * (practice.tokens ?? 0))
  const total = practiceTokens + (estimatedTextTokens ?? 0)
  const isKnown = practice.count > 0 || perModule !== null
  return {
    textComponentBasis: finished
      ? `what ${finished.count === 1 ? 'one finished module has' : `${finished.count} finished modules have`} used, from study to examination — RANGE ±40%`
      : 'placeholder extrapolation (no module has been finished yet)',
    textTokensRange: finished && {
      low: Math.round(finished.perModule * 0.6 * totalModules),
      high: Math.round(finished.perModule * 1.4 * totalModules),
      mid: Math.round(finished.perModule * totalModules),
    },
    method: `practice: mean of ${practice.count} real CU task rows; text calls: mean of ${text.count} real dispatches with reported usage × ${CALLS_PER_MODULE} calls/module`,
    basedOnCuTasks: practice.count,
    basedOnTextDispatches: text.count,
    providersReportingUsage:
      'All that report it. What the others have done stays usage-unknown and is excluded, never counted as zero.',
    tier3Modules,
    totalModules,
    estimatedPracticeTokens: practice.count > 0 ? practiceTokens : null,
    estimatedPracticeIterations:
      practice.count > 0 ? Math.round(tier3Modules * (practice.iterations ?? 0)) : null,
    avgTextTokensPerCall: text.mean,
    estimatedTextTokens,
    estimatedTotalTokens: isKnown ? total : null,
    estimatedTotalUSD: isKnown ? Math.round((total / 1_000_000) * USD_PER_MILLION * 100) / 100 : null,
    missingComponents: [
      ...(practice.count > 0 ? [] : ['practice (no CU telemetry rows)']),
      ...(perModule === null ? ['text calls (no dispatches with reported usage yet)'] : []),
    ],
  }
}

const practiceUsage = () =>
  db.get<{ count: number; tokens: number | null; iterations: number | null }>(
    `SELECT count(*) AS count, avg(tokens_in + tokens_out) AS tokens, avg(iterations) AS iterations
     FROM computer_use_tasks WHERE tokens_in + tokens_out > 0`,
  ) ?? { count: 0, tokens: null, iterations: null }

const TOKENS = "iif(json_valid(meta), json_extract(meta, '$.tokensUsed'), NULL)"

/** How many tokens the latest tasks have used. Those whose usage nobody has reported don't count. */
function taskUsage(): { count: number; mean: number | null } {
  const used = db
    .all<{ tokens: number | null }>(
      `SELECT ${TOKENS} AS tokens FROM tasks WHERE status = 'done' ORDER BY created_at DESC LIMIT ?`,
      [SAMPLED_TASKS],
    )
    .map(({ tokens }) => Number(tokens))
    .filter(tokens => tokens > 0)
  const sum = used.reduce((total, tokens) => total + tokens, 0)
  return { count: used.length, mean: used.length > 0 ? Math.round(sum / used.length) : null }
}

/**
 * How many modules were studied to the end, and how many tokens each has used with all its attempts: for the steps of
 * study and quiz, and for what was asked beside them.
 */
function finishedModules(): { count: number; perModule: number } | null {
  const { isPassed, isExhausted, isNarrowed } = phaseInSql
  const used = db.get<{ count: number; perModule: number | null }>(
    `SELECT count(*) AS count, avg(steps + others) AS perModule FROM (
       SELECT sum((SELECT sum(${TOKENS}) FROM tasks WHERE workflow_run_id = runs.run_id)) AS steps,
         sum((SELECT sum(tokens_in + tokens_out) FROM education_usage WHERE module_run_id = runs.id)) AS others,
         max(${isPassed('status')} OR ${isExhausted('status')} OR ${isNarrowed('status')}) AS isFinished
       FROM curriculum_module_runs AS runs GROUP BY module_id
     ) WHERE isFinished AND steps > 0 AND others > 0`,
  )
  return used?.perModule ? { count: used.count, perModule: used.perModule } : null
}
