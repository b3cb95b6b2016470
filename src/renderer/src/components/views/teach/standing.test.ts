/*
 * Covers the two decisions about a subject: which step comes next for a module, by its phase, and
 * which of several pieces of work is shown. The fixtures are cast from objects that hold only the
 * fields these functions read.
 */
import { expect, test } from 'vitest'
import type { EducationWork, ModuleRun, RunPhase, ScenarioAttempt } from '../../../../../contract/index.ts'
import { nextStep, workForSubject } from './standing.ts'

const answered = { length: 2 } as ScenarioAttempt[]
const run = (engineRunStatus: string) => ({ engineRunStatus }) as ModuleRun

// A null phase stands for a module that hasn't been studied. The criterion with brackets and a
// comma makes sure that it is quoted whole.
test.each<[RunPhase | null, ModuleRun | null, ScenarioAttempt[], string | null, RegExp]>([
  [null, null, [], 'run-module', /studies “Claims”/],
  [{ kind: 'running' }, run('running'), [], null, /Tove studies/],
  [{ kind: 'running' }, run('unknown'), [], 'run-module', /is gone/],
  [{ kind: 'quiz-passed' }, run('completed'), [], 'run-scenarios', /passed the quiz/],
  [{ kind: 'quiz-passed' }, run('completed'), answered, 'run-scenarios', /broke off after 2 of 4/],
  [{ kind: 'quiz-failed' }, run('completed'), [], 'run-module', /didn't pass the quiz/],
  [
    { kind: 'failed', criterion: 'deadlines (EU), fees' },
    null,
    answered,
    'run-remediation',
    /“deadlines \(EU\), fees”/,
  ],
  [
    { kind: 'exhausted', criterion: 'claims', attempts: 2 },
    null,
    answered,
    null,
    /“claims” after practising/,
  ],
  [{ kind: 'passed' }, null, answered, null, /has passed/],
])('after %o', (phase, run, attempts, step, sentence) => {
  const next = nextStep('Tove', { title: 'Claims', phase }, run, attempts)
  // Matches a subset, so the result may hold more, as `isUsers` does for the exhausted phase.
  expect(next).toMatchObject({ step, sentence: expect.stringMatching(sentence) })
})

// The list holds a failure on either side of the running work for “a”, so neither the first nor
// the last entry would do. Without the running one the later failure wins, and the running work of
// “b” is passed over.
test('work that is under way is shown before an older failure', () => {
  const work = (curriculumId: string, error: string | null) => ({ curriculumId, error }) as EducationWork
  const [failed, other, current, last] = [
    work('a', 'Gone'),
    work('b', null),
    work('a', null),
    work('a', 'Full'),
  ]
  expect(workForSubject('a', [failed, other, current, last])).toBe(current)
  expect(workForSubject('a', [failed, other, last])).toBe(last)
})
