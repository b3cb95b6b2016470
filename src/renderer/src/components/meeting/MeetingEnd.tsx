/*
 * Shows the outcome of a finished meeting in the chat and turns chosen action items into tasks.
 * `MeetingEnd` gets the result as a prop, but reads the meeting's row and its gaps anew, since
 * these can change later. If the minutes are done and the caller hasn't marked the items as
 * settled, `ActionItems` collects an agent for each chosen item and sends them all in one request.
 * The caller keeps the settled state, so `onSettle` is what takes the card away.
 */
import { useState } from 'react'
import type { ActionItem, MeetingDone, OkResult } from '../../../../contract/index.ts'
import { ErrorLine, RegButton, RegToggle, StateGlyph, useAction, useRequest } from '../../../shared/index.ts'
import { counted, timeOf } from '../../lib/wording.ts'
import { Facts } from '../controls/Facts.tsx'
import { HudSelect } from '../controls/HudSelect.tsx'
import { useRecords } from '../records/useRecords.ts'
import { withFailureExplained } from './explained.ts'
import styles from './MeetingEnd.module.css'
import { WriteMinutes } from './WriteMinutes.tsx'

interface MeetingEndProps {
  end: MeetingDone
  /** Set if the user has chosen which items become tasks, or if there are none. */
  isSettled: boolean
  /** Called when the user has chosen. `outcome` says what has become of it. */
  onSettle(outcome?: string): void
}

/** What is left of a meeting: its files, and the items that somebody has to do. */
export function MeetingEnd({ end, isSettled, onSettle }: MeetingEndProps) {
  const { meetingId } = end
  // Undefined while it loads, and also if the list no longer has this meeting. `WriteMinutes`
  // needs a row without `minutesPath`, so it doesn't show in either case. When it ends,
  // `row.again()` reads the list anew, and the button goes once a path is there.
  const row = useRequest(async () => (await window.tavik.meeting.list()).find(({ id }) => id === meetingId))
  const gaps = useRequest(() => window.tavik.meeting.gaps(meetingId))
  // Shared by the buttons for the minutes and the transcript, so a failure of either one appears
  // in the same error line.
  const open = useAction((act: Promise<OkResult>) => withFailureExplained(act, GONE))
  // The empty object stands in until the row is there. All three are then undefined, and the times
  // are left out.
  const { startedAt, endedAt, minutesPath } = row.value ?? {}
  return (
    <>
      {end.status !== 'done' && <ErrorLine quiet>{end.error}</ErrorLine>}
      <ErrorLine quiet>{gaps.value}</ErrorLine>
      <div className={styles.files} data-wide data-unread>
        {end.status === 'done' && end.minutesPath && (
          <RegButton
            regId={`chief.meeting-minutes.${meetingId}`}
            surface="chief"
            className="button"
            onClick={() => open.run(window.tavik.meeting.openMinutes(meetingId))}
          >
            Open minutes
          </RegButton>
        )}
        {end.status !== 'done' && row.value && !minutesPath && (
          <WriteMinutes
            meetingId={meetingId}
            surface="chief"
            className="button primary"
            known={end.error}
            onEnd={() => Promise.all([row.again(), gaps.again()])}
          />
        )}
        <RegButton
          regId={`chief.meeting-transcript.${meetingId}`}
          surface="chief"
          className="button"
          onClick={() => open.run(window.tavik.meeting.reveal(meetingId))}
        >
          Reveal transcript
        </RegButton>
        {startedAt && endedAt && <span className="value">{`${timeOf(startedAt)}–${timeOf(endedAt)}`}</span>}
      </div>
      <ErrorLine>{open.error}</ErrorLine>
      {end.status === 'done' && !isSettled && (
        <ActionItems meetingId={meetingId} items={end.actionItems} onSettle={onSettle} />
      )}
    </>
  )
}

/** The meeting can have been deleted in the settings while this is still in the chat. */
const GONE = { NOT_FOUND: 'This meeting has been deleted, with its files.' }

/**
 * `onSettle` keeps the type that it has in `MeetingEndProps`, so the two can't drift apart.
 */
interface ActionItemsProps extends Pick<MeetingEndProps, 'onSettle'> {
  meetingId: string
  items: readonly ActionItem[]
}

/** Lets the user choose which items agents do. Most are meant for people. */
function ActionItems({ meetingId, items, onSettle }: ActionItemsProps) {
  const records = useRecords()
  // The agents may still be loading. An empty list lets the items be drawn meanwhile, with nobody
  // to choose from.
  const agents = records.agents.value ?? []
  const projectId = records.context.value?.projectId
  /** The project that gets the tasks. Another one can be open by now than during the meeting. */
  const project = useRequest(
    async () => projectId && (await window.tavik.projects.list()).find(({ id }) => id === projectId)?.name,
    [projectId],
  ).value
  // The fallback for an item without a suggestion: ticking it takes `suggestedAgentId` first, then
  // this agent's id.
  const kaelo = agents.find(({ privilegedRoles }) => privilegedRoles.includes('chief'))
  /** By place in the list: the agent who does the item. */
  const [assigned, setAssigned] = useState<ReadonlyMap<number, string>>(new Map())
  // Ticking, unticking and choosing another agent all go through here. An undefined `agentId`
  // removes the entry, so `assigned.size` is always the number of ticked items, which the start
  // button shows and depends on.
  const assign = (place: number, agentId: string | undefined) =>
    setAssigned(last => {
      // React compares state by identity. Changing the old map in place would draw nothing.
      const next = new Map(last)
      if (agentId === undefined) next.delete(place)
      else next.set(place, agentId)
      return next
    })

  const start = useAction(async () => {
    // Filters and maps in one step: an item without an agent gives an empty array, which `flatMap`
    // drops. With three items and agents at places 0 and 2, two are sent, in the order of the
    // list. A `when` of null becomes undefined.
    const chosen = items.flatMap(({ what, when }, place) =>
      assigned.has(place) ? { what, when: when ?? undefined, agentId: assigned.get(place) } : [],
    )
    const answer = await window.tavik.meeting.approveActionItems(meetingId, chosen)
    // Settles even if only some tasks were created, and the outcome then says how many. After a
    // failed answer the card stays, with the user's choices, so that they can try again.
    if (answer.ok) onSettle(outcomeOf(answer.created.length, chosen.length))
    return withFailureExplained(answer, GONE)
  })

  return (
    <section className={styles.card} data-wide aria-label="Action items">
      <p className={`caption ${styles.question}`}>
        <StateGlyph state="waiting" />
        Which of these are for your agents?
      </p>
      <ul className="plain">
        {items.map(({ what, who, when, suggestedAgentId }, place) => {
          // The place is part of the id because items have none of their own. It also ties the
          // label to its toggle through `htmlFor`.
          const id = `${meetingId}.${place}`
          // Undefined means that the item isn't chosen: the toggle is off and the select for the
          // agent isn't drawn.
          const agentId = assigned.get(place)
          return (
            <li key={id} className={styles.item}>
              <label className={styles.what} htmlFor={id}>
                <RegToggle
                  id={id}
                  regId={`chief.meeting-item.${id}`}
                  surface="chief"
                  className={styles.box}
                  checked={agentId !== undefined}
                  onChange={event =>
                    assign(place, event.target.checked ? (suggestedAgentId ?? kaelo?.id ?? '') : undefined)
                  }
                />
                <span dir="auto">{what}</span>
                <span className="second">
                  <Facts of={[who, when]} />
                </span>
              </label>
              {agentId !== undefined && (
                <HudSelect
                  regId={`chief.meeting-agent.${id}`}
                  surface="chief"
                  label={`Who does “${what}”`}
                  value={agentId}
                  options={agents.map(({ id: value, name }) => ({ value, label: name }))}
                  onChange={value => assign(place, value)}
                />
              )}
            </li>
          )
        })}
      </ul>
      <div className={styles.answers}>
        <RegButton
          regId={`chief.meeting-approve.${meetingId}`}
          surface="chief"
          className={`button ${assigned.size > 0 ? 'primary' : ''}`}
          disabled={assigned.size === 0 || start.underWay}
          onClick={() => start.run()}
        >
          <span className="cut" title={project || undefined}>
            {assigned.size > 0 ? `Start ${counted(assigned.size, 'task')}` : 'Start tasks'}
            {project && ` in ${project}`}
          </span>
        </RegButton>
        <RegButton
          regId={`chief.meeting-dismiss.${meetingId}`}
          surface="chief"
          className="button"
          disabled={start.underWay}
          onClick={() => onSettle()}
        >
          Dismiss
        </RegButton>
      </div>
      <ErrorLine>{start.error}</ErrorLine>
    </section>
  )
}

/**
 * Compares what was created with what was sent. With 3 and 3 it says that the tasks have started;
 * with 2 and 3 it says “Only 2 of 3 tasks could be started”.
 */
const outcomeOf = (started: number, chosen: number): string =>
  started === chosen
    ? `You have started ${counted(started, 'task')}.`
    : `Only ${started} of ${chosen} tasks could be started. The others are still in the minutes.`
