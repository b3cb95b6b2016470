/*
 * Stores the rubrics of modules, the scenario sets of their examinations, and the graded answers.
 * A module's rubrics form a series of versions: three functions create them under different
 * conditions, and all go through addRubric, which only inserts. The rubric has to exist first,
 * because a scenario set refers to it and each attempt copies its id and version. That way an old
 * answer can still be traced to its own measure after newer versions have been added.
 */
import { randomUUID } from 'node:crypto'
import type { CriterionScore, RubricCriterion, ScenarioAttempt } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { db, json, table, value } from '../../frame/storage/index.ts'

/** What answers are measured by. It is written before the first of them, and never changed. */
export interface Rubric {
  readonly id: string
  readonly version: number
  readonly criteria: readonly RubricCriterion[]
}

export interface Scenario {
  readonly n: number
  readonly complexity: number
  readonly prompt: string
  readonly kind: 'practice' | 'held-out'
}

/** Is a part of every rubric, so that nobody passes with facts that are well worded but invented. */
export const GROUNDING_CRITERION: RubricCriterion = {
  name: 'grounding',
  description:
    'Every factual claim is supported by the module sources (digest or stored files). Specific names, numbers, limits, or behaviours that the sources do not state LOSE points — confident invention must never pass on form. Flag each unsupported claim.',
  maxPoints: 5,
}

const rubrics = table<Rubric & { readonly module_id: string; readonly created_at: string }>(
  'curriculum_rubrics',
  {
    id: value(),
    module_id: value(),
    version: value(),
    criteria: json('criteria_json'),
    created_at: value(),
  },
)

const sets = table<{
  readonly id: string
  readonly module_id: string
  readonly module_run_id: string
  readonly scenarios: readonly Scenario[]
  /**
   * Sets without a rubric are passed over by examinationOf.
   */
  readonly rubric_id: string | null
  readonly created_at: string
}>('curriculum_scenario_sets', {
  id: value(),
  module_id: value(),
  module_run_id: value(),
  scenarios: json('scenarios_json'),
  rubric_id: value(),
  created_at: value(),
})

export type StoredAttempt = Omit<ScenarioAttempt, 'isBlind' | 'openCheck'>

/**
 * The scores stay JSON text in this table: recordAttempt turns them into a string, and readers
 * have to parse it.
 */
const attempts = table<StoredAttempt>('curriculum_scenario_attempts', {
  id: value(),
  module_run_id: value(),
  rubric_id: value(),
  rubric_version: value(),
  scenario_n: value(),
  kind: value(),
  author_agent_id: value(),
  grader_agent_id: value(),
  scenario_prompt: value(),
  answer: value(),
  scores_json: value(),
  grader_reasoning: value(),
  total: value(),
  max: value(),
  passed: value(),
  created_at: value(),
})

/** The oldest first. */
export const listAttempts = (module_run_id: string): StoredAttempt[] =>
  attempts.where({ module_run_id }, 'ORDER BY created_at, rowid')

/** How many answers have been measured by any rubric of the module. */
export const attemptsAgainstModule = (moduleId: string): number =>
  db.get<{ count: number }>(
    `SELECT count(*) AS count FROM curriculum_scenario_attempts
     WHERE rubric_id IN (SELECT id FROM curriculum_rubrics WHERE module_id = ?)`,
    [moduleId],
  )?.count ?? 0

/** The first rubric of a module, or another one as long as no answer has been measured. */
export function createRubric(moduleId: string, criteria: readonly RubricCriterion[]): Rubric {
  // Counts the answers from all runs and against all versions of the module's rubrics, so a single
  // one closes this way for good. A later run needs createRubricNewVersionForReentry.
  if (attemptsAgainstModule(moduleId) > 0) {
    throw new ExplainedError(
      `RUBRIC LOCKED: attempts already exist against module ${moduleId}'s rubric — writing a new rubric now would retrofit the bar. Rejected.`,
    )
  }
  const rubric = addRubric(moduleId, grounded(criteria))
  console.log(
    `[Edu:rubric] v${rubric.version} LOCKED for module ${moduleId.slice(0, 8)} — ${rubric.criteria.length} criteria incl. grounding`,
  )
  return rubric
}

/** Measures an agent that has studied a module again, after an earlier run of it was graded. */
export function createRubricNewVersionForReentry(
  moduleId: string,
  moduleRunId: string,
  criteria: readonly RubricCriterion[],
): Rubric {
  // Looks at this run only. If an earlier run has four answers and this one has none, a new
  // version is allowed here, while createRubric would refuse it.
  if (listAttempts(moduleRunId).length > 0) {
    throw new ExplainedError(
      'RE-ENTRY VERSIONING REFUSED: this run already has attempts — a new rubric now would retrofit them.',
    )
  }
  const rubric = addRubric(moduleId, grounded(criteria))
  console.log(
    `[Edu:rubric] RE-ENTRY rubric v${rubric.version} LOCKED for module ${moduleId.slice(0, 8)} (run ${moduleRunId.slice(0, 8)} has no prior attempts)`,
  )
  return rubric
}

/** Measures the practice of a criterion on which an agent has failed. The rubrics before it stay as they are. */
export function createRemediationRubric(
  moduleId: string,
  focus: string,
  given: readonly RubricCriterion[],
): Rubric {
  // Names are compared without regard to case, so "Accuracy" and "accuracy" count as one
  // criterion.
  const named = (name: string) => (criterion: RubricCriterion) =>
    criterion.name.toLowerCase() === name.toLowerCase()
  // Grounding is taken out before the cut, so it neither appears twice nor uses up one of the two
  // places. The fixed criterion is added again at the end.
  const kept = given.filter(each => !named(GROUNDING_CRITERION.name)(each)).slice(0, 2)
  // The focus can fall victim to the cut. With the focus "Accuracy" and Clarity, Tone and Accuracy
  // given, only the first two are kept, so an own criterion is put in front: Accuracy, Clarity,
  // Tone, grounding. When the focus is grounding itself, nothing needs adding.
  const isNamed = kept.some(named(focus)) || named(focus)(GROUNDING_CRITERION)
  const own = { name: focus, description: `Targeted re-assessment of: ${focus}`, maxPoints: 5 }
  const rubric = addRubric(moduleId, [...(isNamed ? [] : [own]), ...kept, GROUNDING_CRITERION])
  console.log(
    `[Edu:rubric] REMEDIATION rubric v${rubric.version} LOCKED for module ${moduleId.slice(0, 8)} — focus "${focus}" + grounding`,
  )
  return rubric
}

/**
 * A given criterion called grounding stays as it is, with its own description and points. Only the
 * given name is lowered, so the constant's name must remain in lower case.
 */
const grounded = (criteria: readonly RubricCriterion[]) =>
  criteria.some(({ name }) => name.toLowerCase() === GROUNDING_CRITERION.name)
    ? criteria
    : [...criteria, GROUNDING_CRITERION]

function addRubric(moduleId: string, criteria: readonly RubricCriterion[]): Rubric {
  // The first rubric of a module gets version 1. Nothing is awaited between reading the latest
  // version and inserting the next, so no other call in this process can take the same number.
  const version = (latestRubric(moduleId)?.version ?? 0) + 1
  return rubrics.insert({
    id: randomUUID(),
    module_id: moduleId,
    version,
    criteria,
    created_at: new Date().toISOString(),
  })
}

export const getRubric = (id: string): Rubric | null => rubrics.get(id)

/**
 * Remediation rubrics count as well, so after a cycle this is no longer the rubric of the
 * examination. examinationOf finds that one through the scenario set.
 */
export const latestRubric = (moduleId: string): Rubric | null =>
  rubrics.first('WHERE module_id = ? ORDER BY version DESC LIMIT 1', [moduleId])

/** Always refuses. Answers were measured by this rubric, or will be, and all by the same one. */
export function reviseRubric(rubricId: string): never {
  // The count only selects the message; both cases throw.
  const count = attempts.where({ rubric_id: rubricId }).length
  throw new ExplainedError(
    count > 0
      ? `RUBRIC LOCKED: ${count} attempt(s) exist against rubric ${rubricId} — editing it now would retrofit the bar those attempts were graded under. Rejected.`
      : 'Rubric editing is not supported: rubrics are immutable once written. Create a new version BEFORE any attempt exists (createRubric), never edit.',
  )
}

export const saveScenarioSet = (
  module_id: string,
  module_run_id: string,
  scenarios: readonly Scenario[],
  rubric_id: string,
): string =>
  sets.insert({
    id: randomUUID(),
    module_id,
    module_run_id,
    scenarios,
    rubric_id,
    created_at: new Date().toISOString(),
  }).id

/** The rubric and the scenarios of a run's examination, if that has begun. */
export function examinationOf(
  module_run_id: string,
): { readonly rubric: Rubric; readonly scenarios: readonly Scenario[] } | null {
  // The oldest set with a rubric is the examination, and later sets of the same run don't replace
  // it.
  const [set] = sets.where({ module_run_id }, 'AND rubric_id IS NOT NULL ORDER BY rowid LIMIT 1')
  const rubric = rubrics.get(set?.rubric_id ?? '')
  return set && rubric ? { rubric, scenarios: set.scenarios } : null
}

/**
 * Callers hand over the rubric and the scores themselves. The fields derived from them are left
 * out, so they can't contradict each other.
 */
type NewAttempt = Omit<
  StoredAttempt,
  'id' | 'rubric_id' | 'rubric_version' | 'scores_json' | 'total' | 'max' | 'passed' | 'created_at'
> & { readonly rubric: Rubric; readonly scores: readonly CriterionScore[]; readonly passed: boolean }

export function recordAttempt({ rubric, scores, passed, ...attempt }: NewAttempt): StoredAttempt {
  // The maximum is summed from the scores, not from the rubric: 4 of 5 and 3 of 5 give a total of
  // 7 and a maximum of 10. Without scores both are 0.
  const sum = (field: 'points' | 'maxPoints') => scores.reduce((total, score) => total + score[field], 0)
  // Whether the answer passed is the caller's decision and isn't worked out from the total. It is
  // stored as 1 or 0, and cyclesOf compares it with 1.
  return attempts.insert({
    ...attempt,
    id: randomUUID(),
    rubric_id: rubric.id,
    rubric_version: rubric.version,
    scores_json: JSON.stringify(scores),
    total: sum('points'),
    max: sum('maxPoints'),
    passed: Number(passed),
    created_at: new Date().toISOString(),
  })
}
