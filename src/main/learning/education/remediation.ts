/*
 * Re-trains an agent on the one criterion that made a module's examination fail, in numbered
 * cycles up to a limit. Each cycle has HR write two new scenarios, stores a rubric for them, and
 * examines the learner first on the practice one and then on the held-out one, which alone
 * decides. The cycles aren't kept in a list of their own but read back from the stored attempts,
 * so a run that broke off can be resumed. At the end the run gets a status, and if no cycle was
 * passed, the user is asked what to do.
 */
import type { RemediationResult, RubricCriterion } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { db } from '../../frame/storage/index.ts'
import { firstPart } from '../../frame/text/index.ts'
import { isObject } from '../../models/asking/index.ts'
import { indexApproval } from '../../records/approvals/index.ts'
import { criteriaIn, type Exam, examineOnQuestion, examOf } from './assessment.ts'
import { asStudyMaterial, llmObject, requireModels, unusableAnswerError } from './model.ts'
import { setRunStatus } from './moduleRuns.ts'
import { createRemediationRubric, listAttempts, type Rubric } from './rubrics.ts'
import { type Progress, runTeachingWork } from './work.ts'

/**
 * Holds when the curriculum's threshold names no number of attempts.
 */
const USUAL_LIMIT = 2
const LONGEST_FEEDBACK = 1500
/** Two scenarios that share so many characters at their beginning count as the same. */
const SAME_BEGINNING = 80

/** Has an agent practise what it failed on, and examines it anew each time. What broke off goes on after its last cycle. */
export async function runRemediation(moduleRunId: string): Promise<RemediationResult> {
  const exam = examOf(moduleRunId)
  const { run, curriculum, module, learner, hr } = exam
  if (run.phase.kind !== 'failed') {
    throw new ExplainedError(
      `Remediation requires status 'scenarios-failed (criterion: …)' — got '${run.status}'.`,
      `“${module.title}” isn't waiting for practice: that follows a failed examination.`,
    )
  }
  const { criterion } = run.phase
  requireModels(learner, hr)
  return runTeachingWork(
    `${learner.name}'s practice for “${module.title}”`,
    {
      kind: 'remediation',
      agentId: learner.id,
      domain: curriculum.domain,
      curriculumId: curriculum.id,
      moduleOrder: module.module_order,
    },
    progress => practise(exam, criterion, progress),
  )
}

async function practise(exam: Exam, criterion: string, progress: Progress): Promise<RemediationResult> {
  const { run, curriculum, module } = exam
  const thresholds: Readonly<Record<string, string>> = JSON.parse(curriculum.thresholds_json)
  // Thresholds are keyed by path and title, such as "fast/Quotas". Without an entry the empty text
  // leads limitIn to the usual limit.
  const threshold = thresholds[`${curriculum.chosen_path}/${module.title}`] ?? ''
  const { limit, source } = limitIn(threshold)
  console.log(`[Edu:remediation] limit ${limit} — ${source}`)

  // Only the examination's own answers have exactly the kind 'held-out'; those of the cycles are
  // called 'remediation-held-out-a1' and so on. The feedback therefore stays the same for all
  // cycles.
  const feedback = firstPart(
    listAttempts(run.id)
      .filter(({ kind, passed }) => kind === 'held-out' && !passed)
      .map(({ grader_reasoning }) => grader_reasoning)
      .join('\n'),
    LONGEST_FEEDBACK,
  )
  // If an earlier call stored a passed cycle but stopped before the status was set, the loop is
  // skipped and only the status is made up for.
  let cleared = cyclesOf(run.id).find(({ heldOutPassed }) => heldOutPassed)
  // With a limit of 2 and one failed cycle stored, n starts at 2, runs that cycle and stops at 3.
  // Once the limit is used up, no cycle runs at all.
  for (let n = cyclesOf(run.id).length + 1; !cleared && n <= limit; n++) {
    progress.tell(`Practice ${n} of ${limit}: ${criterion}`)
    await cycle(exam, { n, criterion, feedback }, progress.signal)
    cleared = cyclesOf(run.id).find(({ heldOutPassed }) => heldOutPassed)
  }

  // phaseOf works out a run's phase from this text, so a change of wording has to be made there as
  // well.
  const status = cleared
    ? `remediated-passed (criterion: ${criterion}, cleared at attempt ${cleared.attempt} of ${limit})`
    : `failed (criterion: ${criterion}, attempts exhausted: ${limit})`
  // The status and the question to the user are stored together. Otherwise a run could be left
  // exhausted with nobody asked about it.
  db.transaction(() => {
    setRunStatus(run.id, status)
    if (!cleared) {
      indexApproval(
        'curriculum-failure-choice',
        'curriculum_module_runs',
        run.id,
        null,
        `Module failure choice: "${criterion}" exhausted after ${limit} attempts`,
      )
    }
  })
  console.log(`[Edu:remediation] module run ${run.id.slice(0, 8)} → ${status}`)
  return { moduleRunId: run.id, status, attemptLimit: limit, limitSource: source, cycles: cyclesOf(run.id) }
}

function limitIn(threshold: string): { readonly limit: number; readonly source: string } {
  // Takes the first number that stands directly before "attempt" or "attempts": "80% within 3
  // attempts" gives 3. A number in words, as in "three attempts", isn't found and leads to the
  // usual limit.
  const count = /(\d+)\s*attempts?/i.exec(threshold)?.[1]
  return count === undefined
    ? { limit: USUAL_LIMIT, source: `default (threshold prose "${threshold}" states no attempt count)` }
    : { limit: Number(count), source: `ratified threshold ("${threshold}")` }
}

/** A cycle counts once its deciding answer is graded. */
const cyclesOf = (moduleRunId: string): RemediationResult['cycles'] =>
  listAttempts(moduleRunId).flatMap(({ kind, rubric_id, rubric_version, passed }) => {
    // Practice answers don't match. A cycle that broke off between its two answers is thus not
    // counted, and runs again under the same number.
    const n = /^remediation-held-out-a(\d+)$/.exec(kind)?.[1]
    return n
      ? [
          {
            attempt: Number(n),
            rubricId: rubric_id,
            rubricVersion: rubric_version,
            heldOutPassed: passed === 1,
          },
        ]
      : []
  })

interface Cycle {
  readonly n: number
  readonly criterion: string
  /** Why the examination was failed. */
  readonly feedback: string
}

async function cycle(exam: Exam, { n, criterion, feedback }: Cycle, signal: AbortSignal): Promise<void> {
  const { module } = exam
  // This comes before the rubric is stored, so when no new scenarios can be had, the cycle leaves
  // no rubric behind.
  const { practice, heldOut, criteria } = await newScenarios(exam, criterion, feedback, signal)
  const rubric: Rubric = createRemediationRubric(module.id, criterion, criteria)
  const common = { step: 'remediation', maxTokens: 1200, closing: CLOSING } as const
  // The result is ignored, since practice doesn't decide anything. The numbers keep the scenarios
  // of the cycles apart: cycle 1 has 110 and 111, cycle 2 has 120 and 121.
  await examineOnQuestion(
    exam,
    rubric,
    {
      ...common,
      n: 100 + 10 * n,
      kind: `remediation-practice-a${n}`,
      intro: `Re-training "${criterion}" in module "${module.title}".\n\nGrader feedback on your previous attempt:\n${feedback}\n\nYour studied digest:`,
      label: 'PRACTICE SCENARIO',
      prompt: practice,
    },
    signal,
  )
  // Unlike the practice, this question comes without the grader's feedback. The result is only
  // logged here: practise reads it from the stored attempt.
  const { passed } = await examineOnQuestion(
    exam,
    rubric,
    {
      ...common,
      n: 101 + 10 * n,
      kind: `remediation-held-out-a${n}`,
      intro: `Remediation assessment for module "${module.title}". Your studied digest:`,
      label: 'SCENARIO',
      prompt: heldOut,
    },
    signal,
  )
  console.log(`[Edu:remediation] cycle ${n} — held-out ${passed ? 'pass' : 'FAIL'}`)
}

const CLOSING = 'Answer only from the digest; state plainly when it does not cover something.'

interface NewScenarios {
  readonly practice: string
  readonly heldOut: string
  readonly criteria: readonly RubricCriterion[]
}

/** Scenarios that the learner has never seen. Many begin alike, so HR is asked once more before it is given up. */
async function newScenarios(exam: Exam, criterion: string, feedback: string, signal: AbortSignal) {
  // Covers all answers of this run, those of earlier cycles included, but not those of other runs
  // of the module.
  const seen = listAttempts(exam.run.id).map(({ scenario_prompt }) => scenario_prompt)
  for (let round = 0; round < 2; round++) {
    // Only repeated scenarios lead to a second round. An answer that can't be used throws in
    // askForScenarios and ends the cycle at once.
    const found = await askForScenarios(exam, criterion, feedback, seen, signal)
    const isNew = (prompt: string, others: readonly string[]) => !others.some(other => isSame(prompt, other))
    // The held-out scenario is also compared with the practice one, or the learner would be
    // examined on what it has just practised.
    if (isNew(found.practice, seen) && isNew(found.heldOut, [...seen, found.practice])) return found
  }
  throw new ExplainedError(
    'REMEDIATION NOVELTY VIOLATION: generated scenario duplicates one the learner has already seen — refusing to grade re-practice on a seen prompt.',
    `${exam.hr.name} has twice come up with a question that ${exam.learner.name} has already answered. Try again, or choose a larger model in Settings → Providers.`,
  )
}

function isSame(one: string, other: string): boolean {
  const [a, b] = [one.trim(), other.trim()]
  // The beginning of one text may lie anywhere in the other. A text shorter than the limit is
  // looked for as a whole, so "Explain quotas" equals "Explain quotas to a new team". An empty
  // text would match everything, but askForScenarios lets no empty scenario through.
  return a === b || b.includes(a.slice(0, SAME_BEGINNING)) || a.includes(b.slice(0, SAME_BEGINNING))
}

async function askForScenarios(
  { run, module, learner, hr, digest }: Exam,
  criterion: string,
  feedback: string,
  seen: readonly string[],
  signal: AbortSignal,
): Promise<NewScenarios> {
  const given = await llmObject({
    step: 'remediation',
    agent: hr,
    learner,
    systemPrompt: hr.systemPrompt,
    content: `\
You are ${hr.name}, the HR (education) agent, designing a TARGETED remediation cycle for ${learner.name} on the module "${module.title}". The failed criterion is "${criterion}", and it is the ONLY one being re-trained.

Grader feedback from the failed attempts:
${feedback}

Module digest:
${asStudyMaterial(digest)}

Return JSON only (no fences):
{"practice":{"prompt":"..."},"heldOut":{"prompt":"..."},"criteria":[{"name":${JSON.stringify(criterion)},"description":"...","maxPoints":5}]}

Rules:
- BOTH scenarios must exercise the failed criterion specifically, and be answerable from the digest.
- They must be COMPLETELY NEW, not variations of these, which ${learner.name} has already seen:
${seen.map(prompt => `- ${firstPart(prompt, 90)}`).join('\n')}`,
    maxTokens: 1500,
    moduleRunId: run.id,
    signal,
  })
  // The model's answer may have any shape. promptIn turns whatever isn't a usable prompt into an
  // empty text, which the check below refuses.
  const [practice, heldOut] = [given.practice, given.heldOut].map(promptIn)
  const criteria = criteriaIn(given.criteria)
  if (!practice || !heldOut || criteria.length === 0) {
    throw unusableAnswerError(
      `A remediation cycle without its scenarios: ${JSON.stringify(given).slice(0, 200)}`,
      hr,
    )
  }
  return { practice, heldOut, criteria }
}

const promptIn = (given: unknown): string =>
  isObject(given) && typeof given.prompt === 'string' ? given.prompt.trim() : ''
