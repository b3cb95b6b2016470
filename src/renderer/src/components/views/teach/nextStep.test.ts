/*
 * Checks which step and sentence `nextStep` gives for a module's standing, its last run and the
 * answers so far. Each row names only the fields that matter to it, and these are laid over a
 * common module. The sentences are matched by a telling part, so the rest of the wording may
 * change.
 */
import { expect, test } from 'vitest'
import type { ModuleRun, ModuleStanding, ScenarioAttempt } from '../../../../../contract/index.ts'
import { nextStep } from './nextStep.ts'

/**
 * Only the length is filled in, which is enough for “2 of 4”.
 */
const answered = { length: 2 } as ScenarioAttempt[]
const run = (engineRunStatus: string) => ({ engineRunStatus }) as ModuleRun

test.each<[Partial<ModuleStanding>, ModuleRun | null, ScenarioAttempt[], string | null, RegExp]>([
  [{ kind: 'missing' }, null, [], 'run-module', /studies “Claims”/],
  [{ state: 'running' }, run('running'), [], null, /Tove studies/],
  [{ state: 'running' }, run('unknown'), [], 'run-module', /is gone/],
  [{ state: 'quiz-passed' }, run('completed'), [], 'run-scenarios', /passed the quiz/],
  [{ state: 'quiz-passed' }, run('completed'), answered, 'run-scenarios', /broke off after 2 of 4/],
  [{ state: 'quiz-failed' }, run('completed'), [], 'run-module', /didn't pass the quiz/],
  [
    { state: 'scenarios-failed (criterion: claim deadlines)' },
    null,
    answered,
    'run-module',
    /“claim deadlines”/,
  ],
  [{ kind: 'passed', state: 'scenarios-passed' }, null, answered, null, /has passed/],
])('after %o', (standing, run, attempts, step, sentence) => {
  const module = {
    order: 1,
    title: 'Claims',
    runId: 'r1',
    terminal: false,
    kind: 'in-progress',
    state: '',
  } as const
  // The row's fields are spread last, so they replace the defaults `in-progress` and the empty
  // state.
  const next = nextStep('Tove', { ...module, ...standing }, run, attempts)
  expect(next).toEqual({ step, sentence: expect.stringMatching(sentence) })
})
