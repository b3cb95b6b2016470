/*
 * Has one agent score another's answer against a rubric, and turns the model's loosely shaped JSON
 * into scores with fixed names and limits. The reply must contain a list of scores and some
 * reasoning, or the grading throws. Each criterion of the rubric is then paired with a returned
 * score, its points are brought into range, and the verdict is worked out from the result. The
 * model's own verdict is only compared with it and logged when it differs.
 */
import type { Agent, CriterionScore, RubricCriterion } from '../../../contract/index.ts'
import { isObject } from '../../models/asking/index.ts'
import { asStudyMaterial, llmObject, unusableAnswerError } from './model.ts'

/** The share of all points with which an answer passes. */
export const PASSING_SHARE = 0.8

export interface GradeResult {
  readonly scores: readonly CriterionScore[]
  readonly reasoning: string
  readonly passed: boolean
}

interface Examined {
  readonly hr: Agent
  readonly learner: Agent
  readonly criteria: readonly RubricCriterion[]
  readonly digest: string
  readonly scenario: string
  readonly answer: string
  readonly moduleRunId: string
  readonly signal?: AbortSignal
}

/** Has HR score an answer. Whether it passes follows from the scores, whatever HR says about it. */
export async function grade(examined: Examined): Promise<GradeResult> {
  const { hr, learner, criteria, moduleRunId, signal } = examined
  const given = await llmObject({
    step: 'scenarios',
    agent: hr,
    learner,
    systemPrompt: hr.systemPrompt,
    content: gradingPrompt(examined),
    maxTokens: 1400,
    moduleRunId,
    signal,
  })
  const { scores: returned, overall } = given
  const reasoning = reasoningIn(given.reasoning)
  if (!Array.isArray(returned) || !returned.every(isScore) || !reasoning) {
    throw unusableAnswerError(
      `A grading without its scores or reasons: ${JSON.stringify(given).slice(0, 200)}`,
      hr,
    )
  }
  // Going through the rubric and not the reply drops scores nobody asked for, and takes names,
  // order and maximum from the rubric.
  const scores = criteria.map(({ name, maxPoints }, index) => {
    const score = scoreFor(name, index, returned, criteria.length)
    // "4/5" is read as 4, and 7 of at most 5 becomes 5. Missing or unreadable points become 0,
    // which alone fails the answer.
    const points = Number.parseFloat(String(score?.points)) || 0
    return { criterion: name, points: Math.min(Math.max(points, 0), maxPoints), maxPoints }
  })
  const passed = isPassing(scores)
  const verdict = passed ? 'pass' : 'fail'
  if (String(overall).toLowerCase() !== verdict) {
    console.warn(
      `[Edu:grade] model overall "${overall}" disagrees with score-derived verdict ${verdict} — scores govern`,
    )
  }
  return { scores, reasoning, passed }
}

/**
 * Both conditions are needed: with five criteria of 5 points, 5, 5, 5, 5 and 0 reach the required
 * 20 of 25 but still fail because of the 0.
 */
export function isPassing(scores: readonly CriterionScore[]): boolean {
  const total = scores.reduce((sum, { points }) => sum + points, 0)
  const max = scores.reduce((sum, { maxPoints }) => sum + maxPoints, 0)
  return total >= PASSING_SHARE * max && scores.every(({ points }) => points > 0)
}

interface Score {
  readonly criterion: string
  readonly points?: unknown
}

const isScore = (given: unknown): given is Score => isObject(given) && typeof given.criterion === 'string'

/**
 * Drops case, spaces and punctuation but keeps letters and digits of any script, so "Source-Use"
 * equals "source use".
 */
const plain = (name: string) => name.toLowerCase().replace(/[^\p{L}\p{M}\p{N}]/gu, '')

/** Models word the names of criteria in their own way, but keep their order. */
function scoreFor(name: string, index: number, returned: readonly Score[], count: number): Score | undefined {
  // Position is trusted only if the reply has as many scores as the rubric has criteria. Otherwise
  // an unmatched criterion stays without a score.
  const named = returned.find(({ criterion }) => plain(criterion) === plain(name))
  if (named || returned.length !== count) return named
  console.warn(
    `[Edu:grade] criterion name mismatch — positional fallback for "${name}" (model said "${returned[index]?.criterion}")`,
  )
  return returned[index]
}

/** Some models give one reason for each criterion. */
const reasoningIn = (given: unknown): string =>
  isObject(given) || Array.isArray(given)
    ? Object.values(given)
        .map(reason => (typeof reason === 'string' ? reason : JSON.stringify(reason)))
        .join('\n')
    : String(given ?? '').trim()

/**
 * The 80% is written out here, apart from PASSING_SHARE. graduation.test.ts recognises grading
 * requests by the words "LOCKED rubric".
 */
const gradingPrompt = ({ hr, learner, criteria, digest, scenario, answer }: Examined) => `\
You are ${hr.name}, grading ${learner.name}'s scenario answer against a LOCKED rubric. Module source digest (the ONLY ground truth):
${asStudyMaterial(digest)}

SCENARIO:
${scenario}

${learner.name}'S ANSWER:
${answer}

Rubric criteria:
${criteria.map(({ name, maxPoints, description }) => `- ${name} (0-${maxPoints}): ${description}`).join('\n')}

Return JSON only (no fences):
{"scores":[{"criterion":"...","points":N}],"reasoning":"per-criterion reasoning, naming every unsupported claim for the grounding criterion","overall":"pass|fail"}
Pass requires total >= 80% of max AND no criterion at 0.`
