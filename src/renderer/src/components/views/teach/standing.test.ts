import { expect, test } from 'vitest'
import type {
  EducationWork,
  ModuleRun,
  ModuleStanding,
  ScenarioAttempt,
} from '../../../../../contract/index.ts'
import { nextStep, workOn } from './standing.ts'

const answered = { length: 2 } as ScenarioAttempt[]
const run = (engineRunStatus: string) => ({ engineRunStatus }) as ModuleRun

test.each<
  [
    Partial<Pick<ModuleStanding, 'kind' | 'state'>>,
    ModuleRun | null,
    ScenarioAttempt[],
    string | null,
    RegExp,
  ]
>([
  [{ kind: 'missing' }, null, [], 'run-module', /studies “Claims”/],
  [{ state: 'running' }, run('running'), [], null, /Tove studies/],
  [{ state: 'running' }, run('unknown'), [], 'run-module', /is gone/],
  [{ state: 'quiz-passed' }, run('completed'), [], 'run-scenarios', /passed the quiz/],
  [{ state: 'quiz-passed' }, run('completed'), answered, 'run-scenarios', /broke off after 2 of 4/],
  [{ state: 'quiz-failed' }, run('completed'), [], 'run-module', /didn't pass the quiz/],
  [
    { state: 'scenarios-failed (criterion: deadlines (EU), fees)' },
    null,
    answered,
    'run-remediation',
    /“deadlines \(EU\), fees”/,
  ],
  [
    { state: 'failed (criterion: claims, attempts exhausted: 2)' },
    null,
    answered,
    null,
    /“claims” after practising/,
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
    practiceTier: 1,
  } as const
  const next = nextStep('Tove', { ...module, ...standing }, run, attempts)
  expect(next).toMatchObject({ step, sentence: expect.stringMatching(sentence) })
})

test('work that is under way is shown before an older failure', () => {
  const work = (curriculumId: string, error: string | null) => ({ curriculumId, error }) as EducationWork
  const [failed, other, current, last] = [
    work('a', 'Gone'),
    work('b', null),
    work('a', null),
    work('a', 'Full'),
  ]
  expect(workOn('a', [failed, other, current, last])).toBe(current)
  expect(workOn('a', [failed, other, last])).toBe(last)
})
