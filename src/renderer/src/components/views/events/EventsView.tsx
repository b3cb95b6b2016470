/*
 * Keeps one request for the list, which depends on the search text and on how many events are
 * wanted. Typing and asking for older events start it again through a timer, while a regular check
 * reads only the newest id and repeats the request if that has changed. The answer carries the
 * query it was made for, so the messages match the list on the page and not what is being typed.
 */
import { useEffect, useState } from 'react'
import { DEFAULT_WS_ID } from '../../../../../contract/workspace.ts'
import { ErrorLine, RegButton, RegField, useAction, useRequest } from '../../../../shared/index.ts'
import { useRefresh } from '../../../lib/useRefresh.ts'
import { listName } from '../../../lib/wording.ts'
import { Confirmation } from '../../layers/Confirmation.tsx'
import { openTask } from '../../task/openTask.ts'
import { Older, PIECE } from '../Older.tsx'
import rows from '../rows.module.css'
import { ViewHead } from '../ViewHead.tsx'
import { EventRow } from './EventRow.tsx'

/** The id of the newest event. As long as it stays the same, nothing has happened. */
const newestEvent = async () => (await window.tavik.events.list(DEFAULT_WS_ID, 1))[0]?.id

/** A search looks through all events, so it begins after a pause of this length in typing. */
const PAUSE_MS = 150

/** Shows what has happened in the workspace, the newest first. */
export function EventsView() {
  const [query, setQuery] = useState('')
  const [limit, setLimit] = useState(PIECE)
  const { value, error, again } = useRequest(async () => {
    // This must be read before the list. An event that arrives between the two is then in the list
    // but not yet in this id, and the next check merely reads once more. The other way round, it
    // would count as seen and be missing.
    const newest = await newestEvent()
    const list = await window.tavik.events.list(DEFAULT_WS_ID, limit, query)
    // Fewer events than asked for means that there are no more. If exactly as many come, older
    // ones are still offered, and the next request settles it.
    return { newest, list, query, isWhole: list.length < limit }
  })
  // The list stays until the next one is there.
  const isTyped = query !== (value?.query ?? '')
  // biome-ignore lint/correctness/useExhaustiveDependencies: what the question depends on
  useEffect(() => {
    // Only a query that differs from the one shown has to wait. A new limit, or a query typed back
    // to what is shown, is asked for without the pause.
    const timer = setTimeout(again, isTyped ? PAUSE_MS : 0)
    // Each further key stroke cancels the timer before it, so only the last text is searched for.
    return () => clearTimeout(timer)
  }, [query, limit, again])
  useRefresh(async () => {
    // A failed check gives null, which never equals the stored id or undefined for an empty list.
    // So the whole request runs again.
    if ((await newestEvent().catch(() => null)) !== value?.newest) await again()
  }, 3)
  // Undefined until the first answer, so the empty message isn't shown too early.
  const events = value?.list
  const [asking, setAsking] = useState(false)
  const task = useAction(async (id: string) => {
    // The event can outlive its task, so this is checked before anything is opened.
    if (!(await window.tavik.tasks.get(id))) throw new Error('This task has been deleted for good.')
    openTask(id)
  })
  const clear = async () => {
    await window.tavik.events.clear(DEFAULT_WS_ID)
    await again()
  }

  return (
    <>
      <ViewHead title="Events">
        <RegButton
          regId="app.events-clear"
          surface="events"
          className="button small destructive"
          disabled={!events?.length && !value?.query}
          onClick={() => setAsking(true)}
        >
          Clear
        </RegButton>
      </ViewHead>
      <div className={rows.search}>
        <RegField
          regId="app.search-events"
          role="searchbox"
          surface="events"
          className="field"
          placeholder="Search events"
          value={query}
          onChange={event => {
            setQuery(event.target.value)
            // A new search begins with the first piece again, however far the last list had been
            // extended.
            setLimit(PIECE)
          }}
        />
      </div>
      <ErrorLine className={rows.error}>{task.error ?? error}</ErrorLine>
      {events?.length === 0 && (
        <p className={`empty ${rows.empty}`}>
          {value?.query.trim()
            ? `No event matches “${value.query.trim()}”.`
            : 'Dispatch a task or add an agent, and what happens is listed here.'}
        </p>
      )}
      {events && events.length > 0 && (
        <ul
          className={`plain ${rows.list}`}
          aria-label={listName('Events', value?.query.trim() && `that match “${value.query.trim()}”`)}
        >
          {events.map(event => (
            <li key={event.id}>
              <EventRow event={event} onOpenTask={task.run} />
            </li>
          ))}
          {!value?.isWhole && (
            <Older
              key={events.length}
              regId="app.older-events"
              surface="events"
              onMore={() => setLimit(events.length + PIECE)}
            >
              Older events
            </Older>
          )}
        </ul>
      )}
      <Confirmation
        open={asking}
        regId="app.events-clear"
        title="Clear all events?"
        action="Clear"
        onConfirm={clear}
        onClose={() => setAsking(false)}
      >
        <strong>The list of events is deleted for good.</strong> Tasks, agents and notes stay.
      </Confirmation>
    </>
  )
}
