/*
 * Checks that stored status sentences are read back into the right phase, above all where a
 * criterion holds the same signs that end it.
 */
import { expect, test } from 'vitest'
import type { RunPhase } from '../../../contract/index.ts'
import { phaseOf } from './runPhase.ts'

// In “claims (EU), attempts exhausted: 2” the criterion ends only before the last comma, so a
// pattern that stopped at the first bracket or comma would cut it short.
test.each<[string, RunPhase]>([
  ['quiz-failed', { kind: 'quiz-failed' }],
  [
    'scenarios-failed (criterion: deadlines (EU), fees)',
    { kind: 'failed', criterion: 'deadlines (EU), fees' },
  ],
  [
    'failed (criterion: claims (EU), attempts exhausted: 2)',
    { kind: 'exhausted', criterion: 'claims (EU)', attempts: 2 },
  ],
  [
    'failed (criterion: claims\nand fees, attempts exhausted: 2)',
    { kind: 'exhausted', criterion: 'claims\nand fees', attempts: 2 },
  ],
  ['remediated-passed (criterion: claims, cleared at attempt 1 of 2)', { kind: 'passed' }],
  ['not-run (never passed any of them)', { kind: 'not-run' }],
  [
    'superseded (module retrain ordered; was: failed criterion claims)',
    { kind: 'superseded', by: 'retrain-module' },
  ],
  ['superseded (with a later run; was: quiz-passed)', { kind: 'superseded', by: 'later-run' }],
])('a run that is stored as “%s”', (status, phase) => {
  expect(phaseOf(status)).toEqual(phase)
})
