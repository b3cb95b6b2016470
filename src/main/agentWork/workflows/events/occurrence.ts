import { setImmediate } from 'node:timers/promises'
import type { Workflow } from '../../../../contract/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { broadcastToRenderer } from '../../../frame/messages/index.ts'
import { untilChangesAreReported } from '../../serviceActions/index.ts'
import { countStartAndCheck, hasStartedTooOftenInADay, type Rounds } from '../runs/endless.ts'
import { findLackOrCircle } from '../runs/lacks.ts'
import { triggerWorkflow } from '../runs/run.ts'
import { isEventSeen, isMadeLately, markEventSeen } from '../store/triggers.ts'
import { getWorkflow } from '../store/workflows.ts'
import { doubtfulStarts, workflowsBehindEvent } from './own.ts'

/** Something new in a connected service. */
export interface Occurrence {
  readonly id: string
  /** The text for the first steps of the run. */
  readonly context: string
  /** What the windows are told about it. */
  readonly source: string
  readonly subject: string
  /** For the log: what has started the run. */
  readonly fired: string
  readonly by: string
  /** As what it was noted by the run that has made it, if that isn't its id. */
  readonly place?: string
  /** As what a run may have made it a moment ago, though it holds something else by now. */
  readonly head?: string
  /** Whether a run of the workflow may have made it in spite of all that speaks against it. */
  readonly mayBeOwn?: boolean
}

/** Starts a run for each that the workflow hasn't seen yet, for as long as it watches. */
export async function startRuns({ id }: Workflow, occurrences: readonly Occurrence[]): Promise<void> {
  // A run may just be making one of them, and note that as its own.
  if (occurrences.length > 0) await untilChangesAreReported()
  for (const occurrence of occurrences) {
    const workflow = getWorkflow(id)
    if (workflow?.status !== 'active' || workflow.triggerType !== 'external_event') return
    if (isEventSeen(id, occurrence.id)) continue
    if (occurrence.head && isMadeLately(id, occurrence.head)) {
      markEventSeen(id, occurrence.id)
      continue
    }
    const hindrance = findLackOrCircle(id)
    if (hindrance) throw new ExplainedError(hindrance)
    startRun(workflow, occurrence)
    // Lets the windows be answered in between, since there can be hundreds of runs.
    await setImmediate()
  }
}

function startRun(
  { id, name }: Workflow,
  { id: eventId, context, source, subject, fired, by, place = eventId, mayBeOwn }: Occurrence,
): void {
  const rounds: Rounds = new Map(workflowsBehindEvent(place).map(each => [each, []]))
  const doubts = doubtfulStarts.get(id) ?? []
  if (mayBeOwn && hasStartedTooOftenInADay(doubts)) rounds.set(id, doubts)
  // Stored with the run, so that neither a crash nor another look at the service starts a second one.
  const answer = triggerWorkflow(
    id,
    'external_event',
    context,
    () => markEventSeen(id, eventId),
    null,
    rounds,
  )
  if (!answer.ok) throw new ExplainedError(answer.error)
  if (mayBeOwn) countStartAndCheck(doubtfulStarts, id)
  const { runId } = answer
  console.log(`[EventPoller] ${fired} workflow "${name}" (run ${runId}) ${by}`)
  broadcastToRenderer('workflow:event', { type: 'externalTrigger', workflowId: id, runId, source, subject })
}
