import '../../../frame/storage/testing.ts'
import { expect, test, vi } from 'vitest'

vi.mock(import('../../../speech/meetings/index.ts'), async original => ({
  ...(await original()),
  async listCalendarMeetings() {
    const at = (day: string) => new Date(`${day}T00:00`).toISOString()
    const when = { startsAt: at('2026-12-24'), endsAt: at('2026-12-27') }
    const where = { mode: 'in-person', appId: null, meetingUrl: null, provider: 'google' } as const
    const meetings = [{ eventId: 'e1', title: 'Holiday', ...when, ...where }]
    return { ok: true, calendars: ['Ann'], meetings, entries: new Map(), unread: [] } as const
  },
}))
const { calendarMeetings } = await import('./calendarMeetings.ts')

test('the chief reads which day of a holiday is the last', async () => {
  const { content } = await calendarMeetings({}, { workspaceId: 'ws-default' } as never)
  expect(content).toContain('Thursday, 2026-12-24 00:00')
  expect(content).toContain('the last one 2026-12-26')
})
