import { google, microsoft } from '../../../../../test/outside.ts'
import '../../../frame/storage/testing.ts'

import { beforeAll, expect, test } from 'vitest'
import { request } from '../../../../../test/request.ts'
import { CLIENT } from '../../../../../test/services/accounts.ts'
import { besideEnvelopes } from '../../../frame/text/index.ts'
import { registerConnectionHandlers } from '../../../services/connections/index.ts'
import { calendarMeetings } from './calendarMeetings.ts'

registerConnectionHandlers()

async function connect(platformId: string, alias: string, accessToken: string) {
  const account = {
    workspaceId: 'ws-default',
    platformId,
    platformName: platformId,
    platformIcon: '',
    category: 'productivity',
    authType: 'oauth2',
    alias,
  } as const
  // An hour ahead, so that the token counts as valid throughout the tests.
  const expiresAt = new Date(Date.now() + 3_600_000).toISOString()
  const secrets = { accessToken, expiresAt, clientId: CLIENT.id, grantedScopes: 'calendar Calendars.Read' }
  await request('platform:add', account, '', secrets)
}
// Ann's is the only account until the last test adds a second one, so no calendar is named beside
// the meetings before that.
beforeAll(() => connect('google_workspace', 'Ann', google.issue(['calendar'])))

const look = async (from: string, to = from) =>
  (await calendarMeetings({ from, to }, { workspaceId: 'ws-default' } as never)).content

test('the chief reads which day of a holiday is the last', async () => {
  // The end date of a whole-day event is exclusive: an end on the 27th makes the 26th the last
  // day, which is what the text has to say.
  const days = { start: { date: '2026-12-24' }, end: { date: '2026-12-27' } }
  google.events.set('e1', { summary: 'Holiday', ...days })
  const content = await look('2026-12-24', '2026-12-26')
  expect(content).toContain('Thursday, 2026-12-24 00:00')
  expect(content).toContain('the last one 2026-12-26')
})

test('whoever is free in the main calendar alone hears which others weren’t read', async () => {
  const [family, holidays] = ['family@group', 'holidays@group']
  google.calendars.push(
    { id: 'ann@example.org', summary: 'Ann', primary: true, selected: true, accessRole: 'owner' },
    { id: family, summary: 'Family', selected: true, accessRole: 'writer' },
    { id: holidays, summary: 'Holidays', selected: true, accessRole: 'reader' },
    { id: 'old@group', summary: 'Old', accessRole: 'owner' },
  )
  const at = (time: string) => ({ dateTime: `2026-12-28T${time}:00Z` })
  const play = { summary: 'School play', start: at('15:00'), end: at('17:00') }
  // The play belongs to the family calendar, so the main one is empty that day. “No meetings”
  // alone would be misleading.
  google.events.set('play', { ...play, organizer: { email: family } })
  const content = await look('2026-12-28')
  // The warning has to stand at the very start, before the line that says there are no meetings.
  expect(content).toMatch(/^NOT READ, [\s\S]*“Family”[\s\S]*\nNo meetings\./)
  // Whoever shares a calendar has chosen its name.
  expect(besideEnvelopes(content)).not.toContain('Family')

  google.refuse(500, 'Backend Error')
  google.refuse(500, 'Backend Error')
  // A failing service has to come through as an error, not as a free day.
  await expect(look('2026-12-28')).rejects.toThrow('Backend Error')
})

test('of several calendars, each meeting says in whose it stands', async () => {
  await connect('microsoft_365', 'Shop', microsoft.issue([]))
  const at = (hour: string) => ({ dateTime: `2026-12-29T${hour}:00:00Z` })
  const inShop = (id: string, subject: string, hour: string, end: string) => {
    const [from, to] = [hour, end].map(time => ({
      dateTime: `2026-12-29T${time}:00:00.0000000`,
      timeZone: 'UTC',
    }))
    // Both are there, since two hours are mapped; the check satisfies the type of the destructured
    // array.
    if (from && to) microsoft.calendar.push({ id, subject, start: from, end: to })
  }
  google.events.set('dentist', { summary: 'Dentist', start: at('09'), end: at('10') })
  google.events.set('lunch', { summary: 'Lunch', start: at('12'), end: at('13') })
  inShop('s1', 'Stocktaking', '10', '11')
  inShop('s2', 'Lunch', '12', '13')
  // Takes the title and the calendars from each line. The title is matched as a single word, so
  // the events here need titles without spaces.
  const told = (await look('2026-12-29')).matchAll(/\| (\w+) \|.*in the calendar of: ([\w, ]+) \|/g)
  // Both accounts have a lunch from 12 to 13, which is told once, with both names. The rest keep
  // one name each, in order of time.
  expect([...told].map(([, title, whose]) => [title, whose])).toEqual([
    ['Dentist', 'Ann'],
    ['Stocktaking', 'Shop'],
    ['Lunch', 'Ann, Shop'],
  ])
})
