/*
 * Draws what a workflow's runs need from the user, from the live state it is given, and starts new
 * runs. A press on the button goes through one action: it refuses if a run of its own is under way
 * or there are no steps, then reads the last run, and either hands that one to the history to be
 * asked about or starts a new one. The id of a started run goes into a value outside the
 * component, and comparing it with the live runs is what keeps the button disabled after the
 * action has returned.
 */
import { type MouseEvent, useState } from 'react'
import type { PastRun, WorkflowStep } from '../../../../../../contract/index.ts'
import type { Lines } from '../../../../../../contract/lines.ts'
import { useAction } from '../../../../../shared/index.ts'
import { projectNow } from '../../../../lib/player/runFlow.ts'
import { createValue } from '../../../../lib/value.ts'
import { Btn } from '../form/Btn.tsx'
import { Switch } from '../form/fields.tsx'
import { useUnsaved } from '../steps/edits.ts'
import { type Live, type PendingItem, waitsIn } from './live.ts'
import { switchNotices, useNoticesOn } from './notices.ts'
import { type AnswerTo, PendingCards } from './PendingCard.tsx'
import { RunHistory } from './RunHistory.tsx'
import styles from './RunPanel.module.css'

interface RunPanelProps {
  workflowId: string
  live: Live
  waiting: readonly PendingItem[]
  steps: readonly WorkflowStep[]
  /** The lines that the latest one has taken away. */
  taken: Lines
  answer: AnswerTo
  say(message: string | null): void
}

/**
 * The runs that were started with this panel. They are kept outside of it, since it vanishes whenever a step is
 * selected.
 */
const ownRuns = createValue<readonly string[]>([])

/** Whether a run has ended half-way after it had sent something, which the next one would send again. */
const hasBrokenOff = ({ status, triggeredBy, repeatedBy, sent }: PastRun): boolean =>
  status === 'failed' && triggeredBy !== 'external_event' && !repeatedBy && sent.length > 0

/** Starts runs, shows what waits in them, and says how the last ones have ended. */
export function RunPanel({ workflowId, live, waiting, steps, taken, answer, say }: RunPanelProps) {
  // A failed run stays among the live runs until the next one begins. If it counted here, the
  // button would stay disabled after a failure.
  const underWay = live.runs.filter(run => !run.hasFailed)
  const own = ownRuns.useValue()
  // A run that was started by other means has no id in this list, so it doesn't block the button.
  // Ids stay in the list after their runs have ended, which does no harm, since they then match no
  // run under way.
  const isRunning = underWay.some(run => own.includes(run.id))
  const start = useAction(async ({ nativeEvent }: MouseEvent) => {
    const projectId = projectNow(Boolean(nativeEvent), undefined)
    // The chief can press a disabled button, so this is checked again.
    if (isRunning || steps.length === 0) {
      // With a run under way and no steps left, the run is the reason that is given.
      const error = isRunning ? 'Its last run is still under way.' : 'The workflow has no steps yet.'
      return { ok: false, error } as const
    }
    say(null)
    // At most one run is read. For a workflow that has never run the list is empty and last is
    // undefined, hence the check before it is looked into.
    const [last] = await window.tavik.workflows.listRuns(workflowId, 1)
    if (last && hasBrokenOff(last)) {
      // Nothing is started here. The run becomes the state that RunHistory receives as asked, and
      // the failed result ends the action.
      ask(last)
      const error = `Its last run broke off, so the window asks first. ${last.sent.join(' ')}`
      return { ok: false, error } as const
    }
    const started = await window.tavik.workflows.run(workflowId, projectId)
    // The list is read again after the awaits, since own is the value from the time of rendering
    // and could lack ids that were added meanwhile.
    if (started.ok) ownRuns.set([...ownRuns.get(), started.runId])
    else say(started.error || 'Failed to start run.')
    return started
  })
  // The action above uses ask before this line, which works because its body runs on a press,
  // after the render is complete.
  const [asked, ask] = useState<PastRun | null>(null)
  const isStarting = start.underWay || isRunning
  const noticesOn = useNoticesOn()
  const edits = useUnsaved()
  // An agent with several steps is named once: steps of a, b and a give “a b”.
  const team = [...new Set(steps.map(({ agentId }) => agentId))].join(' ')
  const nameOf = (id: string | null) => steps.find(step => step.id === id)?.name
  const gone = taken.map(line => `“${nameOf(line.fromStepId)}” → “${nameOf(line.toStepId)}”`)
  const unsaved = steps.filter(({ id }) => edits.has(id)).map(({ name }) => `“${name}”`)

  return (
    <>
      <div className={styles.start}>
        <Btn regId="workflows.run-now" disabled={isStarting || steps.length === 0} onClick={start.run}>
          {isStarting ? 'Running…' : 'Run now'}
        </Btn>
        {live.message && (
          <span className="second" role="status">
            {live.message}
          </span>
        )}
      </div>
      {waitsIn(underWay).map(why => (
        <p key={why} className={`second ${styles.waits}`} role="status">
          {why}
        </p>
      ))}
      {unsaved.length > 0 && (
        <p className={styles.unsaved} data-tvk-work-of={team}>
          Changed and not saved, so not part of a run: {unsaved.join(', ')}.
        </p>
      )}
      {gone.length > 0 && (
        <p className={styles.unsaved} role="status" data-tvk-work-of={team}>
          The last line took away {gone.join(', ')}. Draw again what you want to keep.
        </p>
      )}
      <PendingCards items={waiting} waiting={waiting} answer={answer} team={team} />
      <RunHistory workflowId={workflowId} live={live} waiting={waiting} team={team} asked={asked} ask={ask} />
      <div className={styles.notices}>
        <Switch
          regId="workflows.toggle-on-notif-toggle"
          label="Notifications"
          className={`caption ${noticesOn ? styles.on : ''}`}
          checked={noticesOn}
          onChange={switchNotices}
        />
        <p className="second">
          Fires on approval pause, decision pause, and run failure. Only works while the app is open.
        </p>
      </div>
    </>
  )
}
