import type {
  EducationWork,
  ModuleRun,
  ModuleStanding,
  ScenarioAttempt,
} from '../../../../../contract/index.ts'
import type { WorkState } from '../../../../shared/icons.tsx'

/** What the user can begin for a module. */
export type Step = 'run-module' | 'run-scenarios' | 'run-remediation'

interface Next {
  /** What comes next, and who does it. */
  readonly sentence: string
  readonly step: Step | null
  /** How it goes on is for the user to decide, in Approvals. */
  readonly isUsers?: true
}

/** What is shown of the work for a curriculum: what is under way, or else what has failed last. */
export function workOn(id: string, work: readonly EducationWork[]): EducationWork | undefined {
  const own = work.filter(({ curriculumId }) => curriculumId === id)
  return own.find(({ error }) => error === null) ?? own.at(-1)
}

/** The criterion may hold brackets and commas itself. */
const FAILED = /^(?:scenarios-)?failed \(criterion: (.*?)(?:, attempts exhausted: \d+)?\)$/

export const failedCriterion = (state: string): string | undefined => FAILED.exec(state)?.[1]

/** How a module stands, as one word and its sign. */
export function lookOf({
  kind,
  state,
}: Pick<ModuleStanding, 'kind' | 'state'>): readonly [WorkState, string] {
  if (kind === 'passed') return ['done', 'Passed']
  if (kind === 'narrowed') return ['done', 'Narrowed']
  if (kind === 'not-run') return ['cancelled', 'Not run']
  if (kind === 'missing') return ['queued', '']
  if (state === 'running') return ['running', 'Studying']
  if (state === 'quiz-passed') return ['queued', 'Quiz passed']
  return ['failed', 'Failed']
}

/** What a module needs next. Its run and answers are those behind its standing. */
export function nextStep(
  learner: string,
  { title, state, kind }: ModuleStanding,
  run: ModuleRun | null,
  attempts: readonly ScenarioAttempt[],
): Next {
  const study = { step: 'run-module' } as const
  if (kind === 'passed') return { sentence: `${learner} has passed “${title}”.`, step: null }
  if (kind === 'narrowed' || kind === 'not-run') return { sentence: `“${title}” is settled.`, step: null }
  if (kind === 'missing')
    return { sentence: `Next, ${learner} studies “${title}” and takes a quiz.`, ...study }
  if (state === 'running') {
    return run?.engineRunStatus === 'unknown'
      ? {
          sentence: `The workflow of this study is gone. Next, ${learner} studies “${title}” again.`,
          ...study,
        }
      : { sentence: `${learner} studies “${title}” and takes a quiz.`, step: null }
  }
  if (state === 'quiz-passed') {
    const sentence =
      attempts.length > 0
        ? `The examination broke off after ${attempts.length} of 4 answers. Next, it goes on.`
        : `${learner} has passed the quiz. Next, HR examines ${learner} on new scenarios.`
    return { sentence, step: 'run-scenarios' }
  }
  const criterion = failedCriterion(state)
  if (criterion && state.startsWith('scenarios-')) {
    const sentence = `${learner} failed on “${criterion}”. Next, ${learner} practises it and is examined anew.`
    return { sentence, step: 'run-remediation' }
  }
  if (criterion) {
    const sentence = `${learner} failed on “${criterion}” after practising, too. How it goes on is your choice.`
    return { sentence, step: null, isUsers: true }
  }
  const why = state === 'quiz-failed' ? `${learner} didn't pass the quiz.` : 'The quiz came to no result.'
  return { sentence: `${why} Next, ${learner} studies “${title}” again.`, ...study }
}
