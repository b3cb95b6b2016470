import type {
  EducationWork,
  ModuleRun,
  ModuleStanding,
  RunPhase,
  ScenarioAttempt,
} from '../../../../../contract/index.ts'
import type { WorkState } from '../../../../shared/icons.tsx'

/** The steps that the user can begin for a module. */
export type Step = 'run-module' | 'run-scenarios' | 'run-remediation'

interface Next {
  /** Says what comes next, and who does it. */
  readonly sentence: string
  readonly step: Step | null
  /** Set if the user has to decide how it goes on, which they do in the approvals. */
  readonly isUsers?: true
}

/** The work that is shown for a subject: what is under way, or else what has failed last. */
export function workForSubject(id: string, work: readonly EducationWork[]): EducationWork | undefined {
  const own = work.filter(({ curriculumId }) => curriculumId === id)
  return own.find(({ error }) => error === null) ?? own.at(-1)
}

const LOOKS: Partial<Record<RunPhase['kind'], readonly [WorkState, string]>> = {
  running: ['running', 'Studying'],
  'quiz-passed': ['queued', 'Quiz passed'],
  passed: ['done', 'Passed'],
  narrowed: ['done', 'Narrowed'],
  'not-run': ['cancelled', 'Not run'],
}

/** A module's state as a sign and a word. */
export const lookOfModule = (phase: RunPhase | null): readonly [WorkState, string] =>
  phase ? (LOOKS[phase.kind] ?? ['failed', 'Failed']) : ['queued', '']

/** What comes next for a module. `run` is its last run. */
export function nextStep(
  learner: string,
  { title, phase }: Pick<ModuleStanding, 'title' | 'phase'>,
  run: ModuleRun | null,
  attempts: readonly ScenarioAttempt[],
): Next {
  const study = { step: 'run-module' } as const
  switch (phase?.kind) {
    case undefined:
      return { sentence: `Next, ${learner} studies “${title}” and takes a quiz.`, ...study }
    case 'passed':
      return { sentence: `${learner} has passed “${title}”.`, step: null }
    case 'narrowed':
    case 'not-run':
      return { sentence: `“${title}” is settled.`, step: null }
    case 'running':
      return run?.engineRunStatus === 'unknown'
        ? {
            sentence: `The workflow of this study is gone. Next, ${learner} studies “${title}” again.`,
            ...study,
          }
        : { sentence: `${learner} studies “${title}” and takes a quiz.`, step: null }
    case 'quiz-passed': {
      const sentence =
        attempts.length > 0
          ? `The examination broke off after ${attempts.length} of 4 answers. Next, it goes on.`
          : `${learner} has passed the quiz. Next, HR examines ${learner} on new scenarios.`
      return { sentence, step: 'run-scenarios' }
    }
    case 'failed': {
      const sentence = `${learner} failed on “${phase.criterion}”. Next, ${learner} practises it and is examined anew.`
      return { sentence, step: 'run-remediation' }
    }
    case 'exhausted': {
      const sentence = `${learner} failed on “${phase.criterion}” after practising, too. How it goes on is your choice.`
      return { sentence, step: null, isUsers: true }
    }
    default: {
      const why =
        phase?.kind === 'quiz-failed' ? `${learner} didn't pass the quiz.` : 'The quiz came to no result.'
      return { sentence: `${why} Next, ${learner} studies “${title}” again.`, ...study }
    }
  }
}
