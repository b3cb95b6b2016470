import { useState } from 'react'
import { DEFAULT_WS_ID } from '../../../../../contract/workspace.ts'
import { RegButton, useAction, useRequest } from '../../../../shared/index.ts'
import { useRefresh } from '../../../lib/useRefresh.ts'
import { ErrorLine } from '../../controls/ErrorLine.tsx'
import { Confirmation } from '../../layers/Confirmation.tsx'
import { openTask } from '../../task/openTask.ts'
import rows from '../rows.module.css'
import { ViewHead } from '../ViewHead.tsx'
import { EventRow } from './EventRow.tsx'
import { requestsOf } from './requestsOf.ts'

/** What happened in the workspace, the newest first. */
export function EventsView() {
  const { value, error, again } = useRequest(async () => {
    const list = await window.tavik.events.list(DEFAULT_WS_ID)
    return { list, requests: await requestsOf(list) }
  })
  const events = value?.list
  const [asking, setAsking] = useState(false)
  useRefresh(again, 3)
  const task = useAction(async (id: string) => {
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
          disabled={!events?.length}
          onClick={() => setAsking(true)}
        >
          Clear
        </RegButton>
      </ViewHead>
      <ErrorLine className={rows.error}>{task.error ?? error}</ErrorLine>
      {events?.length === 0 && (
        <p className={`empty ${rows.empty}`}>
          Dispatch a task or add an agent, and what happens is listed here.
        </p>
      )}
      {events && events.length > 0 && (
        <ul className={rows.list}>
          {events.map(event => (
            <li key={event.id}>
              <EventRow
                event={event}
                request={value?.requests.get(event.payload.taskId as string)}
                onOpenTask={task.run}
              />
            </li>
          ))}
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
