import { chromium } from 'playwright-core'
import { afterAll, expect, test } from 'vitest'
import {
  actionScript,
  ENUMERATE_JS,
  type ListedElement,
  type PageAction,
} from '../src/main/services/browser/live/pageElements.ts'
import { findBrowser } from '../src/shell/browser/find.ts'

const browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] })
afterAll(() => browser.close())
const page = await browser.newPage()

const listed = () => page.evaluate(`(${ENUMERATE_JS})()`) as Promise<ListedElement[]>
const list = async (html: string) => {
  await page.setContent(html)
  return (await listed()).map(({ role, name }) => `${role}: ${name}`)
}
const act = (element: ListedElement, wanted: PageAction) =>
  page.evaluate(`(${actionScript(element, wanted)})()`)

test.each([
  ['<a href="/x"> To\n x </a><a>Anchor</a>', ['link: To x']],
  ['<button><svg></svg></button><button aria-label="Close"></button>', ['button: Close']],
  ['<button disabled>A</button><fieldset disabled><input name="b"></fieldset>', []],
  [
    '<input type="hidden" name="a"><p hidden><button>B</button></p><button style="visibility:hidden">C</button>',
    [],
  ],
  [
    '<input type="email" placeholder="Mail"><input type="submit" value="Go">',
    ['textbox: Mail', 'button: Go'],
  ],
  ['<label>I agree <input type="checkbox"></label>', ['checkbox: I agree']],
  ['<input name="card" value="4711">', ['textbox: 4711']],
  ['<input type="password" name="key" value="hunter2">', ['textbox: key']],
  ['<input autocomplete="current-password" name="shown" value="hunter2">', ['textbox: shown']],
  ['<div role="button">Go</div><p contenteditable="true">Note</p>', ['button: Go', 'other: Note']],
  ['<p contenteditable>Note</p><p contenteditable="false">Date</p>', ['other: Note']],
  [`<button>${'x'.repeat(100)}</button>`, [`button: ${'x'.repeat(80)}`]],
  [
    '<ul><li>Carl <b>Lunch?</b> <button>Delete</button><li>Mum <button>Delete</button></ul>',
    ['button: Delete — Carl Lunch?', 'button: Delete — Mum'],
  ],
  [
    '<p><img alt="Cat"><button>Like</button></p><p><input name="a" value="Dog"><button>Like</button></p>',
    ['button: Like — Cat', 'textbox: Dog', 'button: Like — Dog'],
  ],
  [
    '<p>One <a href="/1"><button>Go</button></a></p><p>Two <a href="/2"><button>Go</button></a></p>',
    ['button: Go — One', 'button: Go — Two'],
  ],
  ['<input placeholder="Search"><button>Search</button>', ['textbox: Search', 'button: Search']],
])('of %s can be named: %j', async (html, named) => {
  expect(await list(html)).toEqual(named)
})

test('a long page is listed up to its sixtieth element', async () => {
  expect(await list('<button>x</button>'.repeat(75))).toHaveLength(60)
})

test('what a field can’t hold is refused, and leaves it as it was', async () => {
  await list(`<select aria-label="Size"><option>Small<option disabled>Large</select><input type="number" name="count" value="1">
    <input type="checkbox" name="box"><input readonly name="fixed"><textarea name="note"></textarea>
    <p contenteditable="true" aria-label="Letter">Dear</p>`)
  const elements = await listed()
  const type = (ref: number, text: string) => act(elements[ref] as ListedElement, { action: 'type', text })
  expect(await type(0, 'Large')).toMatchObject({ problem: 'noChoice', choices: ['Small'] })
  expect(await type(1, '1,5')).toMatchObject({ problem: 'noText' })
  expect(await page.inputValue('[name=count]')).toBe('1')
  expect(await type(2, 'yes')).toMatchObject({ problem: 'noText' })
  expect(await type(3, 'x')).toMatchObject({ problem: 'noText' })
  expect(await type(4, 'one\r\ntwo')).toEqual({})
  expect(await page.inputValue('textarea')).toBe('one\ntwo')
  expect(await type(5, 'Hello\n\nAnn')).toEqual({})
  expect(await page.innerText('p')).toBe('Hello\n\nAnn')
})

const inbox = (...mails: readonly string[]) =>
  `<ul>${mails.map(mail => `<li>${mail} <button onclick="document.title = '${mail.split(' <')[0]}'">Delete</button>`).join('')}</ul>`

test.each([
  ['a mail comes in', ['Carl', 'Mum'], ['Ann', 'Carl', 'Mum'], 'Carl'],
  ['it is gone', ['Carl', 'Mum'], ['Ann', 'Mum'], ''],
  ['it is the only one left', ['Carl', 'Mum'], ['Carl'], ''],
  ['another like it has come', ['Carl', 'Mum'], ['Carl', 'Carl', 'Mum'], ''],
  ['the only one is another now', ['Carl'], ['Mum'], ''],
  ['the only one has an answer begun', ['Carl'], ['Carl <i contenteditable>Yes</i>'], 'Carl'],
  ['its time goes on', ['Carl 1 min'], ['Carl 2 min'], 'Carl 2 min'],
])(
  '“Delete” is pressed for the mail that was meant, or for none: %s',
  async (_case, before, after, deleted) => {
    await page.setContent(inbox(...before))
    const [first] = await listed()
    await page.setContent(inbox(...after))
    await act(first as ListedElement, { action: 'click' })
    expect(await page.title()).toBe(deleted)
  },
)

test.each([
  ['another mail is open by then', "document.querySelector('h1').textContent = 'Mum'", ''],
  ['a note has come beside it', "document.querySelector('p').before('Saving')", 'Carl'],
])('a bar’s only “Delete” is pressed for the mail that was open: %s', async (_case, change, deleted) => {
  const bar = `<button onclick="document.title = document.querySelector('h1').textContent">Delete</button>`
  await page.setContent(`<div>1 of 9 ${bar}</div><h1>Carl</h1><p>Are you free for lunch on Friday?</p>`)
  await page.evaluate("document.title = ''")
  const [only] = await listed()
  await page.evaluate(change)
  await act(only as ListedElement, { action: 'click' })
  expect(await page.title()).toBe(deleted)
})
