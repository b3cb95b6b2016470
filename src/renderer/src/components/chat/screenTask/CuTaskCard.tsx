/*
 * Draws one proposed computer-use task as a card, from two sources: the task noted in the
 * conversation, and the run that news from the engine builds up under the task's id. The card
 * first settles whether the task is still a mere proposal. From that and the run follow its state,
 * the sentence about approval, and whether the offer to start or the course of the run is shown.
 * Starting and stopping write back to the conversation, which brings a changed task into the card.
 */
import { useEffect, useRef } from 'react'
import { isOfferedToUser, type ProposedTask } from '../../../../shared/conversation/entry.ts'
import { ErrorLine, StateGlyph, useRequest, type WorkState } from '../../../../shared/index.ts'
import { uncover } from '../../layers/useLayer.ts'
import { Course } from './Course.tsx'
import styles from './CuTaskCard.module.css'
import { Offer } from './Offer.tsx'
import { type Run, runs } from './runs.ts'
import { stopTask } from './start.ts'

interface CuTaskCardProps {
  conversation: string
  task: ProposedTask
}

/** A task on the screen of another application: the user starts it here, sees what it does, and ends it. */
export function CuTaskCard({ conversation, task }: CuTaskCardProps) {
  const run = runs.useRecord(task.taskId ?? null)
  const card = useRef<HTMLElement>(null)
  const { goal, targetApp, filesystemExpectation } = task.proposal
  // An id alone doesn't end the proposal if an error came with it: a start that was accepted but
  // had no news within 15 seconds has both, and counts as proposed again. News that comes late
  // creates the run, which turns this false.
  const isProposed = !run && !task.isStarting && (!task.taskId || Boolean(task.error))
  const state = stateOf(run, isProposed, task)
  const stop = () => stopTask(conversation, task)

  // A question about a step is answered beside the other application, so it leaves this window
  // alone. An offer, a pause or a checkpoint needs the card.
  const isAnsweredHere = state === 'waiting' && !run?.isAsking

  // The user was called to this window, and what lies over the card would be in their way.
  useEffect(() => {
    // A card that isn't rendered visibly, such as one in a hidden part of the page, must not move
    // the layers away.
    if (isAnsweredHere && card.current?.checkVisibility()) uncover(card.current)
  }, [isAnsweredHere])

  return (
    <section
      ref={card}
      className={styles.card}
      data-wide
      data-unread
      data-state={state ?? undefined}
      aria-label={`Computer-use task: ${goal}`}
    >
      <header className={`caption ${styles.head}`}>
        {state && <StateGlyph state={state} />}
        <h3 className={styles.name}>Computer-use task</h3>
        <span className="badge">Tier {run?.start?.tier ?? 1}</span>
        <ModelBadge started={run?.start?.model} />
      </header>
      <p className={styles.goal}>{goal}</p>
      <p className="second">
        target: {targetApp}
        {filesystemExpectation && ` · expects: ${filesystemExpectation}`}
      </p>
      <Declaration task={task} run={run} isProposed={isProposed} />
      {isProposed && isOfferedToUser(task) && <Offer conversation={conversation} task={task} />}
      <ErrorLine>{task.error}</ErrorLine>
      {(run || task.isStarting) && <Course run={run} targetApp={targetApp} onStop={stop} />}
    </section>
  )
}

/**
 * The order matters: a proposal has no run, and an ended run is judged by its end alone. With an
 * id but neither news nor error yet, the state is null and no glyph is shown.
 */
function stateOf(run: Run | undefined, isProposed: boolean, task: ProposedTask): WorkState | null {
  if (isProposed) return isOfferedToUser(task) ? 'waiting' : 'failed'
  if (!run) return task.isStarting ? 'running' : null
  if (!run.end) return run.pause || run.checkpoint || run.isAsking ? 'waiting' : 'running'
  if (run.end.state === 'DONE') return 'done'
  return run.end.state === 'STOPPED' ? 'cancelled' : 'failed'
}

interface DeclarationProps {
  task: ProposedTask
  run: Run | undefined
  isProposed: boolean
}

/** What the chief has declared, and what follows from that. */
function Declaration({ task, run, isProposed }: DeclarationProps) {
  const { consent, effect } = task.proposal
  const isOffered = isProposed && isOfferedToUser(task)
  // A run that was halted with no iterations, or without any cost, counts as never started, though
  // it has an id and a run.
  const hasFailed = isProposed ? !isOffered : run?.end?.state === 'HALTED' && !run.end.cost?.iterations
  const [level, verdict] = hasFailed ? ['never', 'did not start'] : verdictOf(task, isOffered)
  return (
    <p className={`second ${styles.declared}`} data-level={level}>
      <span className="caption">{consent && effect ? `${consent} · ${effect}` : 'Undeclared'}</span> —{' '}
      {verdict}
    </p>
  )
}

function verdictOf({ proposal }: ProposedTask, waits: boolean): readonly [string, string] {
  const { consent, effect, computedGateDecision } = proposal
  // While the card still waits for the user, even an ungated decision falls through to the
  // sentences about approval, since nothing has started yet.
  if (computedGateDecision === 'would-start-ungated' && !waits) {
    return [
      'free',
      'started without approval (Computer Use is ON; actions are enforced to the declared class)',
    ]
  }
  if (!waits) return [effect === 'destructive' ? 'never' : 'asks', 'started with your approval']
  // Comes before the check for a full declaration, so a destructive task without consent gets this
  // sentence too.
  if (effect === 'destructive') return ['never', 'approval always required (Constitution Guarantee 1)']
  if (consent && effect) return ['asks', 'approval required before start']
  return ['asks', 'undeclared — fails closed, approval required before start']
}

/**
 * The model that the run reports wins over the one now chosen, which may have changed since. A
 * chosen model that isn't in the list is shown by its id.
 */
function ModelBadge({ started }: { started: string | undefined }) {
  const chosen = useRequest(async () => {
    const { getModel, availableModels } = window.tavik.computerUse
    const id = await getModel()
    return (await availableModels()).find(model => model.id === id)?.label ?? id
  })
  return <span className="badge">{started ?? chosen.value ?? '…'}</span>
}
