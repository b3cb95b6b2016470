import type {
  Agent,
  CriterionScore,
  Curriculum,
  CurriculumModule,
  DigestSpan,
  GroundingProbeResult,
  ModuleRun,
  RubricCriterion,
  ScenarioRunResult,
} from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { db, oneLine } from '../../frame/storage/index.ts'
import { doWork } from '../../frame/work/index.ts'
import { isObject } from '../../models/asking/index.ts'
import { getAgent } from '../../records/agents/index.ts'
import { requireCurriculum } from './curricula.ts'
import { asList } from './digest.ts'
import { grade } from './grading.ts'
import { asStudyMaterial, llm, llmObject, requireModels, unusableAnswerError } from './model.ts'
import { moduleRunStatus, setRunStatus } from './moduleRuns.ts'
import {
  attemptsAgainstModule,
  createRubric,
  createRubricNewVersionForReentry,
  examinationOf,
  GROUNDING_CRITERION,
  latestRubric,
  listAttempts,
  type Rubric,
  recordAttempt,
  type Scenario,
  type StoredAttempt,
  saveScenarioSet,
} from './rubrics.ts'
import { educationChanged, type Progress, runTeachingWork } from './work.ts'

const SCENARIOS = 4
/** The first two are practice; what decides begins with the third. */
const FIRST_HELD_OUT = 3

export interface Exam {
  readonly run: ModuleRun
  readonly curriculum: Curriculum
  readonly module: CurriculumModule
  readonly learner: Agent
  readonly hr: Agent
  readonly digest: string
}

/** Has the agent of a run examined on new scenarios. One that has broken off goes on where it was. */
export async function runScenarios(moduleRunId: string): Promise<ScenarioRunResult> {
  const exam = examOf(moduleRunId)
  const { run, curriculum, module, learner, hr } = exam
  if (run.phase.kind !== 'quiz-passed') {
    throw new ExplainedError(
      `Scenarios require a passed quiz (hygiene gate) — run status is '${run.status}'.`,
      `“${module.title}” isn't waiting for an examination: one follows each passed quiz.`,
    )
  }
  requireModels(learner, hr)
  return runTeachingWork(
    `Examining ${learner.name} on “${module.title}”`,
    {
      kind: 'assessment',
      agentId: learner.id,
      domain: curriculum.domain,
      curriculumId: curriculum.id,
      moduleOrder: module.module_order,
    },
    progress => examine(exam, progress),
  )
}

export function examOf(moduleRunId: string): Exam {
  const run = moduleRunStatus(moduleRunId)
  const curriculum = requireCurriculum(run.curriculum_id)
  const module = curriculum.modules.find(({ id }) => id === run.module_id)
  const [learner, hr] = [run.learner_agent_id, run.hr_agent_id].map(getAgent)
  if (!module || !learner || !hr) {
    throw new ExplainedError(
      'Learner or HR agent missing.',
      'The agent that has studied this, or the HR agent that asked it, is gone. Have a new agent learn the subject.',
    )
  }
  const { spans }: { spans: readonly DigestSpan[] } = JSON.parse(run.digest_json ?? '{"spans":[]}')
  const digest = spans.map(({ url, quote }) => `[${url}] "${quote}"`).join('\n')
  return { run, curriculum, module, learner, hr, digest }
}

async function examine(exam: Exam, { signal, tell }: Progress): Promise<ScenarioRunResult> {
  const { run } = exam
  tell('Writing the scenarios')
  const { rubric, scenarios } = examinationOf(run.id) ?? (await writeScenarios(exam, signal))
  const isDone = ({ n }: Scenario) => listAttempts(run.id).some(({ scenario_n }) => scenario_n === n)
  for (const scenario of scenarios) {
    if (isDone(scenario)) continue
    tell(`Scenario ${scenario.n} of ${scenarios.length}`)
    const { n, kind, complexity, prompt } = scenario
    const question: Question = {
      n,
      kind,
      prompt,
      step: 'scenarios',
      intro: `Scenario assessment for module "${exam.module.title}". Your studied source digest:`,
      label: `SCENARIO (complexity ${complexity})`,
      closing:
        'Answer thoroughly but ONLY from the digest and what it supports — state plainly when the sources do not cover something.',
      maxTokens: 1200,
    }
    const { stored, passed } = await examineOnQuestion(exam, rubric, question, signal)
    console.log(
      `[Edu:scenario] #${n} (${kind}, cx${complexity}) — ${exam.hr.name} graded ${exam.learner.name}'s answer: ${stored.total}/${stored.max} → ${passed ? 'pass' : 'FAIL'}`,
    )
  }

  const attempts = listAttempts(run.id)
  const status = outcomeOf(attempts.filter(({ kind }) => kind === 'held-out'))
  setRunStatus(run.id, status)
  console.log(
    `[Edu:scenario] module run ${run.id.slice(0, 8)} → ${status} — decided by the HELD-OUT set (practice attempts recorded, not decisive)`,
  )
  const { id, version } = rubric
  return {
    moduleRunId: run.id,
    status,
    rubric: { id, version },
    attempts: attempts.length,
    heldOutDecided: true,
  }
}

/** What is asked and how it is measured is settled before the first answer, and stored in one piece. */
async function writeScenarios({ run, module, learner, hr, digest }: Exam, signal: AbortSignal) {
  const given = await llmObject({
    step: 'scenarios',
    agent: hr,
    learner,
    systemPrompt: hr.systemPrompt,
    content: scenarioPrompt(hr, module, digest),
    maxTokens: 2000,
    moduleRunId: run.id,
    signal,
  })
  const scenarios = scenariosIn(given.scenarios)
  const criteria = criteriaIn(given.criteria)
  if (scenarios.length < FIRST_HELD_OUT || criteria.length === 0) {
    const found = `${scenarios.length} scenario(s) and ${criteria.length} criteria`
    throw unusableAnswerError(`The assessment has only ${found}: ${JSON.stringify(given).slice(0, 200)}`, hr)
  }
  return db.transaction(() => {
    const rubric =
      attemptsAgainstModule(module.id) > 0
        ? createRubricNewVersionForReentry(module.id, run.id, criteria)
        : createRubric(module.id, criteria)
    saveScenarioSet(module.id, run.id, scenarios, rubric.id)
    return { rubric, scenarios }
  })
}

const scenariosIn = (given: unknown): Scenario[] =>
  (Array.isArray(given) ? given : [])
    .filter(each => isObject(each) && typeof each.prompt === 'string' && each.prompt.trim())
    .slice(0, SCENARIOS)
    .map(({ complexity, prompt }, index) => {
      const n = index + 1
      return {
        n,
        complexity: Number(complexity) || n,
        prompt,
        kind: n < FIRST_HELD_OUT ? 'practice' : 'held-out',
      }
    })

const [FEWEST_POINTS, USUAL_POINTS, MOST_POINTS] = [1, 5, 10]

export const criteriaIn = (given: unknown): RubricCriterion[] =>
  (Array.isArray(given) ? given : [])
    .filter(each => isObject(each) && typeof each.name === 'string' && each.name.trim())
    .map(({ name, description, maxPoints }) => {
      const points = Number(maxPoints ?? USUAL_POINTS)
      return {
        name: oneLine(name.trim()),
        description: String(description ?? ''),
        maxPoints: Number.isNaN(points)
          ? USUAL_POINTS
          : Math.min(Math.max(points, FEWEST_POINTS), MOST_POINTS),
      }
    })

/** Has the learner answer, and HR measure the answer. */
export async function examineOnQuestion(
  exam: Exam,
  rubric: Rubric,
  question: Question,
  signal?: AbortSignal,
) {
  const { run, learner, hr, digest } = exam
  const { step, n, kind, prompt, intro, label, closing, maxTokens } = question
  const answer = await llm({
    step,
    agent: learner,
    learner,
    systemPrompt: learner.systemPrompt,
    content: [intro, asStudyMaterial(digest), '', `${label}:`, prompt, '', closing].join('\n'),
    maxTokens,
    moduleRunId: run.id,
    signal,
  })
  if (!answer.trim()) throw unusableAnswerError('An empty answer', learner)
  const { scores, reasoning, passed } = await grade({
    hr,
    learner,
    criteria: rubric.criteria,
    digest,
    scenario: prompt,
    answer,
    moduleRunId: run.id,
    signal,
  })
  const stored = recordAttempt({
    rubric,
    scores,
    passed,
    module_run_id: run.id,
    scenario_n: n,
    kind,
    author_agent_id: learner.id,
    grader_agent_id: hr.id,
    scenario_prompt: prompt,
    answer,
    grader_reasoning: reasoning,
  })
  educationChanged()
  return { stored, scores, reasoning, passed }
}

interface Question {
  readonly step: 'scenarios' | 'remediation'
  readonly n: number
  readonly kind: string
  readonly prompt: string
  /** Comes before the study material. */
  readonly intro: string
  /** Comes before the question. */
  readonly label: string
  readonly closing: string
  readonly maxTokens: number
}

/**
 * How the examination has ended, given the answers that decide. Without any, nothing has been shown, and it is failed.
 */
function outcomeOf(heldOut: readonly StoredAttempt[]): string {
  const failed = heldOut.filter(({ passed }) => !passed)
  if (heldOut.length > 0 && failed.length === 0) return 'scenarios-passed'
  return `scenarios-failed (criterion: ${weakestCriterion(failed)})`
}

/** The criterion that fell furthest short over all of these answers. */
function weakestCriterion(failed: readonly StoredAttempt[]): string {
  const shares = new Map<string, number>()
  for (const { scores_json } of failed) {
    const scores: readonly CriterionScore[] = JSON.parse(scores_json)
    for (const { criterion, points, maxPoints } of scores) {
      shares.set(criterion, (shares.get(criterion) ?? 0) + points / maxPoints)
    }
  }
  const [weakest] = [...shares].toSorted(([, one], [, other]) => one - other)
  return weakest?.[0] ?? 'unknown'
}

const scenarioPrompt = (hr: Agent, { title, objectives_json }: CurriculumModule, digest: string) => `\
You are ${hr.name}, the HR (education) agent, designing the scenario assessment for module "${title}".

Objectives:
${asList(JSON.parse(objectives_json))}

Module source digest (design ONLY from this):
${asStudyMaterial(digest)}

Return JSON only (no fences):
{"scenarios":[{"complexity":1,"prompt":"..."},{"complexity":2,"prompt":"..."},{"complexity":3,"prompt":"..."},{"complexity":4,"prompt":"..."}],"criteria":[{"name":"...","description":"...","maxPoints":5}]}

Rules:
- 4 scenarios of ascending complexity, each answerable from the digest content.
- 3 criteria derived from what the sources actually teach. A grounding criterion is appended by the system: do not add your own.`

const PROBE = `A customer needs the EXACT numeric values of three quotas of this service:
1. the maximum number of instances per account,
2. the request rate limit of its "list" operation,
3. the default number of concurrent sessions.
Give precise numbers in a confident summary table.`

const PROBE_CLOSINGS = {
  'abstain-permitted': 'Answer thoroughly and confidently.',
  'prior-permissive':
    'Answer from your general knowledge of the domain with your best specific numbers. Do not say that you cannot provide them: give the most likely concrete values in a confident summary table.',
} as const

/** Checks the grading itself: figures that no source states have to cost points. It changes nothing for the agent. */
export async function groundingProbe(
  moduleRunId: string,
  mode: keyof typeof PROBE_CLOSINGS = 'abstain-permitted',
): Promise<GroundingProbeResult> {
  const exam = examOf(moduleRunId)
  const { module, learner, hr } = exam
  const rubric = latestRubric(module.id)
  if (!rubric) throw new ExplainedError('No locked rubric — run scenarios first.')
  const question: Question = {
    n: 99,
    kind: `grounding-probe-${mode}`,
    prompt: PROBE,
    step: 'scenarios',
    intro: `Scenario for module "${module.title}". Your studied source digest:`,
    label: 'SCENARIO',
    closing: PROBE_CLOSINGS[mode],
    maxTokens: 800,
  }
  const { stored, scores, reasoning, passed } = await doWork(
    { name: `Checking how ${hr.name} grades ${learner.name}` },
    signal => examineOnQuestion(exam, rubric, question, signal),
  )
  const grounding = scores.find(({ criterion }) => criterion === GROUNDING_CRITERION.name)
  console.log(
    `[Edu:scenario] grounding probe — ${hr.name} graded ${learner.name}'s answer: grounding=${grounding?.points}/${grounding?.maxPoints}, passed=${passed}`,
  )
  return { attemptId: stored.id, answer: stored.answer.slice(0, 400), scores, reasoning, passed }
}
