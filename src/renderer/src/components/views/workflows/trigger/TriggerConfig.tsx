/*
 * Lets the user pick what starts a workflow and stores that choice. The chosen type and the parts
 * of the schedule live in local state until Save is pressed, and the workflow passed in stays the
 * measure of what is stored. Saving sets or clears the schedule first, then an external trigger if
 * need be, and the type last, after which the stored workflow goes to the parent. External events
 * have their own form, which takes over from the Save button here.
 */
import { useState } from 'react'
import type { Workflow } from '../../../../../../contract/index.ts'
import { ErrorLine } from '../../../../../shared/ErrorLine.tsx'
import type { IconName } from '../../../../../shared/icons.tsx'
import { useAction } from '../../../../../shared/index.ts'
import { inFull } from '../../../../lib/wording.ts'
import { Btn } from '../form/Btn.tsx'
import { Choice, Inp, Label, Sel } from '../form/fields.tsx'
import { ExternalEvent, NotSaved } from './ExternalEvent.tsx'
import styles from './trigger.module.css'

type TriggerType = Workflow['triggerType']

const TRIGGER_OPTIONS: readonly (readonly [TriggerType, string, IconName])[] = [
  ['manual', 'Manual — run on demand', 'bolt'],
  ['scheduled', 'Scheduled — run on a timer', 'calendar'],
  ['workflow', 'Workflow — triggered by another workflow', 'link'],
  ['external_event', 'External Event — triggered by a platform', 'mail'],
]

/**
 * The position in this list is the day number that a weekly schedule stores: 0 is Sunday, so
 * "weekly 3 09:00" means Wednesday. Reordering it would change the meaning of stored schedules.
 */
const DAYS = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat']

/**
 * There is no entry for 'external_event', because the Save button is drawn only in the branch
 * where that type has been ruled out. That narrowing is also what lets SAVE_IDS[type] compile.
 */
const SAVE_IDS = {
  scheduled: 'workflows.btn',
  workflow: 'workflows.btn-2',
  manual: 'workflows.btn-3',
} as const

interface TriggerConfigProps {
  workflow: Workflow
  onUpdated(workflow: Workflow): void
}

/** Chooses how the workflow starts. */
export function TriggerConfig({ workflow, onUpdated }: TriggerConfigProps) {
  const [type, setType] = useState<TriggerType>(workflow.triggerType)
  // Read from the workflow only on the first render. A later change of the prop leaves the user's
  // edits alone and shows up in isSaved instead.
  const [schedule, setSchedule] = useState(() => scheduleOf(workflow.scheduleCron))
  const [message, setMessage] = useState<string | null>(null)
  // Schedules are compared as normalized text, so a stored "daily 9:05" equals a chosen 09:05. A
  // day picked in weekly mode doesn't count as a change after going back to daily, since textOf
  // leaves it out there.
  const isSaved =
    type === workflow.triggerType &&
    (type !== 'scheduled' || textOf(schedule) === textOf(scheduleOf(workflow.scheduleCron)))

  const saving = useAction(async () => {
    // Takes away the message of an earlier save, which would otherwise stand beside a new failure.
    setMessage(null)
    const { workflows } = window.tavik
    // Every type but 'scheduled' passes null, so that no timer stays behind for a workflow that is
    // now started otherwise.
    const scheduled = await workflows.setSchedule(workflow.id, type === 'scheduled' ? textOf(schedule) : null)
    if (!scheduled.ok) return scheduled
    // Going back to manual also drops the external trigger. A failure here returns before the type
    // is updated.
    if (type === 'manual') {
      const cleared = await workflows.clearExternalTrigger(workflow.id)
      if (!cleared.ok) return { ok: false, error: cleared.error ?? NOT_SAVED }
    }
    // An empty result counts as a failure, and the parent then hears nothing.
    const stored = await workflows.update(workflow.id, { triggerType: type })
    if (!stored) return { ok: false, error: NOT_SAVED }
    // The message below shows only while isSaved holds, so the parent has to pass this stored
    // workflow back in as the prop.
    onUpdated(stored)
    // A draft has a time, too, but doesn't start.
    setMessage(
      scheduled.nextRunAt && stored.status === 'active' ? `Next: ${inFull(scheduled.nextRunAt)}` : 'Saved',
    )
    return { ok: true }
  })

  return (
    <>
      <h3 className="title">Trigger Configuration</h3>
      <Label>Trigger Type</Label>
      <Choice regId="workflows.trigger-type" value={type} options={TRIGGER_OPTIONS} onChange={setType} />
      {type === 'scheduled' && (
        <>
          <Label>Schedule Mode</Label>
          <Choice
            regId="workflows.sched-mode"
            value={schedule.mode}
            options={MODES}
            onChange={mode => setSchedule({ ...schedule, mode })}
          />
          <div className={styles.time}>
            {schedule.mode === 'weekly' && (
              <Sel
                regId="workflows.dow"
                label="Day"
                value={schedule.day}
                onChange={day => setSchedule({ ...schedule, day })}
              >
                {DAYS.map((day, index) => (
                  <option key={day} value={index}>
                    {day}
                  </option>
                ))}
              </Sel>
            )}
            <Inp
              regId="workflows.time"
              label="Time"
              type="time"
              value={schedule.time}
              onChange={time => setSchedule({ ...schedule, time })}
            />
          </div>
          <p className={styles.notice}>
            ⚠ Scheduler only runs while the app is open. If its time passes meanwhile, the workflow runs once
            afterwards.
          </p>
        </>
      )}
      {type === 'workflow' && (
        <p className={`second ${styles.note}`}>
          This workflow is triggered by cross-workflow edges in other workflows.
        </p>
      )}
      {type === 'external_event' ? (
        <ExternalEvent workflow={workflow} onUpdated={onUpdated} />
      ) : (
        <>
          <Btn
            regId={SAVE_IDS[type]}
            className={styles.save}
            aria-disabled={saving.underWay}
            onClick={() => (saving.underWay ? undefined : saving.run())}
          >
            {saving.underWay ? 'Saving…' : 'Save'}
          </Btn>
          {isSaved && message && (
            <p className={`second ${styles.note}`} role="status">
              {message}
            </p>
          )}
          {!isSaved && <NotSaved />}
          <ErrorLine className={styles.note}>{saving.error}</ErrorLine>
        </>
      )}
    </>
  )
}

const MODES = [
  ['daily', 'daily'],
  ['weekly', 'weekly'],
] as const

const NOT_SAVED = 'The trigger could not be saved. Try again.'

/**
 * The reverse of scheduleOf: { mode: 'weekly', day: '3', time: '09:05' } becomes "weekly 3 09:05",
 * and in daily mode the day is dropped.
 */
const textOf = ({ mode, day, time }: ReturnType<typeof scheduleOf>) =>
  mode === 'weekly' ? `weekly ${day} ${time}` : `daily ${time}`

/** The parts of a stored schedule, which has the form "daily HH:MM" or "weekly D HH:MM". */
function scheduleOf(text: string | null) {
  // Null gives no words at all, which ends as daily at 09:00, with day 1 ready should the user
  // switch to weekly.
  const words = text?.split(' ') ?? []
  const mode: 'daily' | 'weekly' = words[0] === 'weekly' ? 'weekly' : 'daily'
  // The second word is a day only in weekly mode; in "daily 9:05" it is the time. The time is the
  // last word in both forms, and is padded to "09:05" because a time input accepts only two-digit
  // hours.
  return {
    mode,
    day: (mode === 'weekly' && words[1]) || '1',
    time: (words.at(-1) || '09:00').padStart(5, '0'),
  }
}
