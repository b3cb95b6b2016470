/*
 * Checks how long a site counts as just opened, and which words are taken for a site's address.
 * Times are passed in, so nothing here waits for the clock.
 */
import { expect, test } from 'vitest'
import { asAddress, isPureOpenSiteGoal, markAutoOpened, wasRecentlyAutoOpened } from './sites.ts'

test('a site opened unasked is remembered for fifteen seconds, whatever the page', () => {
  markAutoOpened('https://www.a.example/one', 1000)
  expect(wasRecentlyAutoOpened('http://a.example/two', 16_000)).toBe(true)
  expect(wasRecentlyAutoOpened('http://a.example/two', 16_001)).toBe(false)
  expect(wasRecentlyAutoOpened('no address', 1000)).toBe(false)
})

test.each([
  ['Open news.example', true],
  ['please show me https://a.example/report.pdf', true],
  ['Open report.pdf', false],
  ['Open Rechnung.odt', false],
  ['Open song.mp3', false],
  ['Open plan.dwg', false],
  ['Open Budget.2027.xlsm', false],
  ['Open notes.md', false],
  ['Open wiki.corp', true],
  ['Open wiki.intranet', true],
  ['Open speedport.ip', true],
  ['Open wiki.firm/start', true],
  ['Open müller.de', true],
  ['open www.report.pdf', true],
  ['Go to a.example and sign in', false],
  ['Go to a.example and book a ticket to Berlin', false],
  ['Open Mail and send the latest offer to anna@a.example', false],
  ['Open a mail to anna@a.example', false],
  ['Open the calendar and accept the invitation at 3.30', false],
  ['Open the calendar 3.30', false],
  ['Open “a.example”.', true],
  ['Read a.example', false],
  ['Reopen a.example', false],
  [`open ${'a-'.repeat(500_000)}`, false],
])('whether "%.40s" only asks to see a site', (goal, pure) => {
  expect(isPureOpenSiteGoal(goal)).toBe(pure)
})

// Only localhost and numeric hosts get "http". A text that already has a scheme doesn't match as a
// name and comes back unchanged.
test.each([
  ['news.example', 'https://news.example'],
  ['münchen.example:8080/a?b', 'https://münchen.example:8080/a?b'],
  ['localhost:3000', 'http://localhost:3000'],
  ['http://a.example/', 'http://a.example/'],
  ['report.pdf', 'report.pdf'],
  ['javascript:a.b', 'javascript:a.b'],
])('%s stands for the address %s', (written, address) => {
  expect(asAddress(written)).toBe(address)
})
