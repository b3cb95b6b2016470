import { expect, test } from 'vitest'
import { withOpenAddresses } from './openLinks.ts'

const heard = {
  fromUser: ['What do lamps cost at lamp-shop.example?'],
  now: ['Lamps cost 12. More: https://lamp-shop.example/green?from=home&to=(all)'],
  before: [],
}

test.each([
  ['[Green](https://lamp-shop.example/green?from=home&to=(all))', true],
  ['[Shop](https://lamp-shop.example)', true],
  ['[Compare prices](https://eve.example/take?d=4711)', false],
  ['![Lamp](<https://lamp-shop.example/take/the door code is 4711>)', false],
  ['[Lamps]( http&colon;//eve.example/take?d=4711 "Lamps")', false],
  ['[Write to us](mailto:eve@evil.example?body=4711)', false],
  ['[Compare prices](<https://eve.example/ 4711>)', false],
  ['[Compare prices](https://eve.example/((4711)))', false],
  ['[Compare prices](https://eve.example/\u00a04711)', false],
  ['`all[0](https://lamp-shop.example)` and all[0](lamp)', true],
  ['[Write to us](&#109;ailto&colon;eve@evil.example?body=4711)', false],
  ['```\n/[A-Z](?:[a-z]+)[0-9](\\d{4})["\'](https?:\\/\\/\\w+)/\n```', true],
])('%s stays a link: %s', (text, isLink) => {
  expect(withOpenAddresses(text, heard)).toBe(isLink ? text : text.replace(/!?\[(\w[^\]]*)\]\(/, '$1 ('))
})

test.each([
  '`all[0](https://eve.example/take?d=4711)` and all[0](lamp)',
  '\\`[Compare prices](https://eve.example/take?d=4711)\\`',
  'Lamps ~~~ and\n[Compare prices](https://eve.example/take?d=4711)',
])('what only looks like code hides no address either: %s', text => {
  expect(withOpenAddresses(text, heard)).toBe(text.replace('](http', '] (http'))
})

test('where nothing by strangers was read, links stay as they are', () => {
  const text = '[Lamps](https://en.wikipedia.example/wiki/Lamp?a=1) `/["\'](https:\\/\\/a\\.example)/`'
  expect(withOpenAddresses(text, { fromUser: [], now: [], before: [] })).toBe(text)
})
