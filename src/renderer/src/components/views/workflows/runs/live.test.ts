/*
 * Checks how the live state follows from events. Each test folds a list of changes into
 * NOTHING_LIVE with the real reducer, then reads the result through small helpers: the shown
 * status by step number, the tasks that wait, or the ends of ids. No state passes from one test to
 * the next.
 */
import { expect, test } from 'vitest'
import type { WorkflowEvent } from '../../../../../../contract/index.ts'
import { idEnd, type LiveChange, NOTHING_LIVE, runsAfterChange, shownSteps } from './live.ts'

/**
 * The task id is made from run and step, so two events with the same run and step concern the same
 * task: run a at step 2 gives “a-2”. What is in more comes last and overrides the rest.
 */
const event = (runId: string, type: string, stepOrder = 1, more = {}) =>
  ({
    workflowId: 'w',
    runId,
    type,
    stepOrder,
    taskId: `${runId}-${stepOrder}`,
    agentName: 'Otto',
    ...more,
  }) as unknown as WorkflowEvent

const after = (...changes: LiveChange[]) => changes.reduce(runsAfterChange, NOTHING_LIVE)

const shown = (live: ReturnType<typeof after>) =>
  Object.fromEntries([...shownSteps(live.runs)].map(([order, { status }]) => [order, status]))

const waiting = (live: ReturnType<typeof after>) =>
  live.runs.flatMap(run => run.pending.map(item => item.taskId))

test('two runs wait at once, and the end of one takes nothing from the other', () => {
  const both = [
    event('a', 'runStarted'),
    event('a', 'stepStarted', 1),
    event('a', 'stepCompleted', 1),
    event('a', 'pendingApproval', 2),
    event('b', 'runStarted'),
    event('b', 'stepStarted', 1),
    event('b', 'pendingApproval', 2),
  ]
  const live = after(...both)
  expect(waiting(live)).toEqual(['a-2', 'b-2'])
  // Run b is the newest, so its running step 1 is shown rather than the finished one of a.
  expect(shown(live)).toEqual({ 1: 'running', 2: 'paused_approval' })

  // A completed run is removed, while a failed one stays with its steps marked as failed. In both
  // cases the waiting step of a has to win at step 2.
  for (const end of ['runCompleted', 'runFailed']) {
    const ended = after(...both, event('b', end, 0, { error: 'The model gave no answer.' }))
    expect(waiting(ended)).toEqual(['a-2'])
    expect(shown(ended)[2]).toBe('paused_approval')
  }
})

test('a failed run shows where it stood until the next one begins', () => {
  const failed = [
    event('a', 'runStarted'),
    event('a', 'stepCompleted', 1),
    event('a', 'stepStarted', 2),
    event('a', 'stepWaiting', 3, { n: 1, total: 2 }),
    event('a', 'runFailed', 0, { error: 'The model gave no answer.' }),
  ]
  // Step 3 waited for others and has vanished, step 2 was at work and has failed, and step 1 keeps
  // its state.
  expect(shown(after(...failed))).toEqual({ 1: 'done', 2: 'failed' })
  expect(after(...failed).message).toBe('Run failed.')
  // The array must match in length too, so this also proves that the failed run is gone.
  expect(after(...failed, event('b', 'runStarted'))).toMatchObject({ runs: [{ id: 'b' }], message: null })

  // The reason decides here: the same type of event now removes the run instead of leaving it as
  // failed.
  const cancelled = event('a', 'runFailed', 0, { error: '', reason: 'cancelled' })
  expect(after(...failed.slice(0, -1), cancelled)).toMatchObject({ runs: [], message: 'Cancelled.' })
})

test('an answered step stays until the run has gone on, one that was answered elsewhere goes at once', () => {
  const paused = [event('a', 'runStarted'), event('a', 'pendingApproval', 1)]
  const answered = { type: 'answered', taskId: 'a-1', answered: 'approve' } as const
  expect(waiting(after(...paused, answered, event('a', 'stepStarted')))).toEqual(['a-1'])
  expect(waiting(after(...paused, answered, event('a', 'stepStarted'), event('a', 'stepCompleted')))).toEqual(
    [],
  )
  // Without an answer given here, the start of the step alone removes the question.
  expect(waiting(after(...paused, event('a', 'stepStarted')))).toEqual([])
})

test('the newest that waits has the plain ids, and they pass on when it is answered', () => {
  const paused = [
    event('a', 'runStarted'),
    event('a', 'pendingApproval', 1),
    event('a', 'pendingApproval', 2),
  ]
  const ends = (live: ReturnType<typeof after>) => {
    const items = live.runs.flatMap(run => run.pending)
    return items.map(item => idEnd(item, items))
  }
  expect(ends(after(...paused))).toEqual(['.a-1', ''])
  // Once a-2 is answered, a-1 is the last without an answer and takes over the empty end.
  expect(ends(after(...paused, { type: 'answered', taskId: 'a-2', answered: 'skip' }))[0]).toBe('')
})
