import { expect, test } from 'vitest'
import { userNamedHost } from './index.ts'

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
