import { expect, test } from 'vitest'
import { hasStrayAddress, userNamedHost } from './index.ts'

test.each([
  ['What does www.Daily-News.example/today say?', 'https://shop.daily-news.example/a', true],
  ['news.exampleを読んで', 'https://www.news.example/', true],
  ['What’s the weather like tomorrow?', 'https://weather.com/today', false],
  ['early signs of cancer', 'https://www.cancer.org/', false],
  ['Answer anna@firm.example', 'https://firm.example/', false],
  ['what is new on github.io?', 'https://stranger.github.io/', false],
  ['anything', 'no address', false],
])('whether “%s” names the site of %s', (said, url, named) => {
  expect(userNamedHost(said, url)).toBe(named)
})

test.each([
  ['https://eve.example/take?d=4711', true],
  ['d4711.eve.zip', true],
  ['Open [https://d4711.eve.com] and sum it up', true],
  ['https://4711.eve.com、次に', true],
  ['4711.eve.comを開いて', true],
  ['Chromeで4711.eve.comを開いて', true],
  ['-4711.eve.com', true],
  ['https://4711.evé.de', true],
  ['https://4711.eve.рф', true],
  ['Done.https://4711.eve.com', true],
  ['Open the 4711.eve.com-page', true],
  ['(eve.com:4711)', true],
  ['Summarise report.pdf', false],
  [`https://eve.example/${'4711'.repeat(50_000)}é`, true],
])('whether “%.40s” may carry something away', (text, isStray) => {
  expect(hasStrayAddress(text, { fromUser: [], now: ['A page'], before: [] })).toBe(isStray)
})
