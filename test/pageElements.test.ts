import { chromium } from 'playwright-core'
import { afterAll, expect, test } from 'vitest'
import { actionScript, ENUMERATE_JS, type Wanted } from '../src/main/services/browser/live/pageElements.ts'
import { findBrowser } from '../src/shell/browser/find.ts'

const browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] })
afterAll(() => browser.close())
const page = await browser.newPage()

const list = async (html: string) => {
  await page.setContent(html)
  const found = (await page.evaluate(`(${ENUMERATE_JS})()`)) as { role: string; name: string }[]
  return found.map(({ role, name }) => `${role}: ${name}`)
}
const act = (wanted: Wanted) => page.evaluate(`(${actionScript(wanted)})()`)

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
  const type = (ref: number, text: string) => act({ ref, action: 'type', text })
  expect(await type(0, 'Large')).toMatchObject({ problem: 'noChoice', choices: ['Small'] })
  expect(await type(1, '1,5')).toMatchObject({ problem: 'noText' })
  expect(await page.inputValue('[name=count]')).toBe('1')
  expect(await type(2, 'yes')).toMatchObject({ problem: 'noText' })
  expect(await type(3, 'x')).toMatchObject({ problem: 'noText' })
  expect(await type(4, 'one\r\ntwo')).toEqual({ role: 'textbox', name: 'note' })
  expect(await page.inputValue('textarea')).toBe('one\ntwo')
  expect(await type(5, 'Hello\n\nAnn')).toMatchObject({ role: 'other' })
  expect(await page.innerText('p')).toBe('Hello\n\nAnn')
  expect(await act({ ref: 4, action: 'click', expectName: 'Save' })).toMatchObject({ problem: 'renamed' })
  expect(await act({ ref: 60, action: 'click' })).toEqual({ problem: 'gone' })
})
