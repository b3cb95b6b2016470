import type { CostEstimate } from '../../contract/index.ts'
import { db } from '../storage/index.ts'

const CALLS_PER_MODULE = 5
const SAMPLED_TASKS = 50
const USD_PER_MILLION = 6

/** What teaching so many modules is likely to cost, going by what this workspace has used so far. */
export function costEstimateFromTelemetry(tier3Modules: number, totalModules: number): CostEstimate {
  const practice = practiceUsage()
  const text = taskUsage()
  const education = educationUsage()

  const estimatedTextTokens = text.mean === null ? null : totalModules * CALLS_PER_MODULE * text.mean
  const practiceTokens = Math.round(tier3Modules * (practice.tokens ?? 0))
  const total =
    practiceTokens + (education ? Math.round(education.perModule * totalModules) : (estimatedTextTokens ?? 0))
  const isKnown = practice.count > 0 || text.mean !== null
  return {
    textComponentBasis: education
      ? `REAL module-execution telemetry: ${education.calls} education calls totalling ${education.tokens} tokens across ${journeys(education.runs)}`
      : 'placeholder extrapolation (no module-execution telemetry yet)',
    textTokensRange: education && {
      low: Math.round(education.perModule * 0.6 * totalModules),
      high: Math.round(education.perModule * 1.4 * totalModules),
      mid: Math.round(education.perModule * totalModules),
    },
    method: `practice: mean of ${practice.count} real CU task rows; text calls: mean of ${text.count} real dispatches with reported usage × ${CALLS_PER_MODULE} calls/module`,
    basedOnCuTasks: practice.count,
    basedOnTextDispatches: text.count,
    providersReportingUsage:
      'anthropic (streaming path). NOT reporting yet: anthropic web-search multi-turn, openai-compatible, ollama — their tasks stay usage-unknown and are excluded, never counted as zero.',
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
      ...(text.mean === null ? ['text calls (no dispatches with reported usage yet)'] : []),
    ],
  }
}

const journeys = (runs: number) =>
  runs === 1
    ? 'one module’s full journey (scenarios + remediation) — RANGE ±40% because the sample is a single module'
    : `the full journeys (scenarios + remediation) of ${runs} modules — RANGE ±40%`

const practiceUsage = () =>
  db.get<{ count: number; tokens: number | null; iterations: number | null }>(
    `SELECT count(*) AS count, avg(tokens_in + tokens_out) AS tokens, avg(iterations) AS iterations
     FROM computer_use_tasks WHERE tokens_in + tokens_out > 0`,
  ) ?? { count: 0, tokens: null, iterations: null }

/** Of the latest tasks; those whose usage nobody has reported don't count. */
function taskUsage(): { count: number; mean: number | null } {
  const used = db
    .all<{ tokens: number | null }>(
      `SELECT iif(json_valid(meta), json_extract(meta, '$.tokensUsed'), NULL) AS tokens
       FROM tasks WHERE status = 'done' ORDER BY created_at DESC LIMIT ?`,
      [SAMPLED_TASKS],
    )
    .map(({ tokens }) => Number(tokens))
    .filter(tokens => tokens > 0)
  const sum = used.reduce((total, tokens) => total + tokens, 0)
  return { count: used.length, mean: used.length > 0 ? Math.round(sum / used.length) : null }
}

function educationUsage() {
  const used = db.get<{ calls: number; runs: number; tokens: number | null }>(
    `SELECT count(*) AS calls, count(DISTINCT module_run_id) AS runs, sum(tokens_in + tokens_out) AS tokens
     FROM education_usage WHERE caller IN ('education-scenarios', 'education-remediation')`,
  )
  if (!used?.tokens) return null
  const { calls, runs, tokens } = used
  return { calls, runs, tokens, perModule: tokens / runs }
}
