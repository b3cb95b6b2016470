/*
 * Checks that rows of five kinds switch from a bare time to a date once midnight has passed, even
 * if nothing else makes them draw again. Each row is rendered shortly before midnight on a fake
 * clock, which is then moved on in two steps.
 */
import { act, type ReactNode } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import type { AppEvent, NoteSummary, RunOrigin, Task } from '../../../../contract/index.ts'
import type { Said } from '../../../shared/conversation/entry.ts'
import { render } from '../../../shared/testing.tsx'
import { useDays } from '../../lib/today.ts'
import { EntryRow } from '../chat/said/EntryRow.tsx'
import { EventRow } from './events/EventRow.tsx'
import { NoteRow } from './memory/NoteRow.tsx'
import { TaskRow } from './telemetry/TaskRow.tsx'
import { Origin } from './workflows/runs/Origin.tsx'

const at = '2026-03-04T16:20:00.000Z'
/** The day of the month, which stands in a date in any language. */
const DAY = /(?<!\d)4(?!\d)/
const none = () => {}
/**
 * Only the fields that the row reads are filled in, hence the cast.
 */
const event = { type: 'x', payload: {}, timestamp: at } as unknown as AppEvent
const note = { id: 'n', title: 'Lamps', createdAt: at } as NoteSummary
const origin: RunOrigin = { triggeredBy: 'manual', startedAt: at, subject: '', sender: '' }
const said: Said = { id: 's', by: 'user', text: 'Hello', at }
const task = { id: 't', status: 'done', text: 'Greet', agentName: 'Mira', createdAt: at, meta: {} }
const acts = { onDelete: none, onRestore: none, onPurge: none }

/**
 * Calls useDays as the surrounding page, since the rows rely on it to hear of a new day.
 */
function Page({ row }: { row: () => ReactNode }) {
  useDays()
  return row()
}
/** For what isn't drawn anew with the page around it. */
const still = (row: ReactNode) => () => row

afterEach(() => void vi.useRealTimers())

test.each([
  ['an event', () => <EventRow event={event} onOpenTask={none} />],
  ['a note', still(<NoteRow note={note} project="" isOpen={false} onOpen={none} />)],
  [
    'a task',
    still(<TaskRow task={task as unknown as Task} place={1} count={1} project="" line="" {...acts} />),
  ],
  ['a run', still(<Origin of={origin} />)],
  ['a message', still(<EntryRow entry={said} before={undefined} conversation="c" />)],
])('%s of yesterday has its date, though nothing else has changed since', async (_case, row) => {
  // The fake clock has to be there before the render, so that timers set while drawing run on it.
  vi.useFakeTimers({ now: Date.parse('2026-03-04T23:59:50Z') })
  const { page } = await render(<Page row={row} />)
  // Now it is 23:59:55, still the same day: the time is shown without a date. Since 16:20 is the
  // time in UTC, the test depends on running in that zone.
  await act(async () => vi.advanceTimersByTime(5000))
  expect(page.textContent).toContain('16:20')
  expect(page.textContent).not.toMatch(DAY)
  // Ten more seconds lead to 00:00:05 on the next day, so the day of the month must appear.
  await act(async () => vi.advanceTimersByTime(10_000))
  expect(page.textContent).toMatch(DAY)
})
