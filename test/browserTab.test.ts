/*
 * Tries the debugging commands on a real browser that has two drivers. Playwright sets up the page
 * and checks it afterwards, while the commands reach the same tab through the address of its
 * debugging socket. That one tab serves all tests, and is emptied before each.
 */
import { chromium } from 'playwright-core'
import { afterAll, beforeEach, expect, test } from 'vitest'
import {
  cdpClickSelector,
  cdpExecuteScript,
  cdpNavigate,
  cdpQuerySelector,
  cdpScreenshot,
  cdpTypeText,
} from '../src/main/frame/debugging/commands.ts'
import { findBrowser } from '../src/shell/browser/find.ts'
import { freePort } from './process.ts'

const port = await freePort()
const browser = await chromium.launch({
  executablePath: findBrowser(),
  args: ['--no-sandbox', `--remote-debugging-port=${port}`],
})
afterAll(() => browser.close())
const page = await browser.newPage()
/**
 * The browser lists its tabs at this address. The page has to be open before the list is fetched,
 * as the first entry is taken for it.
 */
const [tab] = await (await fetch(`http://127.0.0.1:${port}/json`)).json()
const address: string = tab.webSocketDebuggerUrl

beforeEach(() => page.goto('about:blank'))

test('a click presses what the selector names, and fails without it', async () => {
  await page.setContent(`<button data-name='"a\\b"' onclick="document.title = 'pressed'">Save</button>`)
  // The attribute's value is `"a\b"` with one backslash. CSS needs it doubled, so this checks that
  // quotes and backslashes of a selector survive the way into the page.
  await cdpClickSelector(address, String.raw`[data-name='"a\\b"']`)
  expect(await page.title()).toBe('pressed')
  await expect(cdpClickSelector(address, '#gone')).rejects.toThrow('Selector not found: #gone')
})

test('a text goes into the field with the focus, line by line, and nowhere else', async () => {
  await page.setContent('<textarea></textarea><button>Go</button><input type="checkbox">')
  await cdpClickSelector(address, 'textarea')
  await cdpTypeText(address, 'Dear 🙂\nyours')
  expect(await page.inputValue('textarea')).toBe('Dear 🙂\nyours')
  // Neither a button nor a checkbox takes text, so having the focus isn't enough.
  for (const other of ['button', 'input']) {
    await page.focus(other)
    await expect(cdpTypeText(address, 'lost')).rejects.toThrow('No field of the page has the focus')
  }
})

test('typing ends in the middle', async () => {
  await page.setContent('<textarea autofocus></textarea>')
  await page.focus('textarea')
  const stop = new AbortController()
  const typing = cdpTypeText(address, 'x'.repeat(20_000), stop.signal)
  // Some letters must have arrived first, or the stop might come before the typing has begun.
  await page.waitForFunction('document.querySelector("textarea").value.length > 5')
  stop.abort(new Error('Enough'))
  await expect(typing).rejects.toThrow('Enough')
  expect((await page.inputValue('textarea')).length).toBeLessThan(20_000)
})

test('scripts give their value or their error', async () => {
  expect(await cdpExecuteScript(address, 'Promise.resolve({ a: 1 })')).toEqual({ a: 1 })
  // JSON has no `undefined`, and the command gives null for it.
  expect(await cdpExecuteScript(address, 'undefined')).toBeNull()
  await expect(cdpExecuteScript(address, 'nothing.here')).rejects.toThrow('ReferenceError')
})

test('elements are listed with the room they take', async () => {
  await page.setContent('<p role="note"> Hello </p><p style="width:0;height:0;margin:0"></p>'.repeat(15))
  const found = await cdpQuerySelector(address, 'p')
  // The page has 15 × 2 = 30 paragraphs, so this also shows that the list ends at 20.
  expect(found).toHaveLength(20)
  expect(found[0]).toMatchObject({
    selector: 'p',
    text: 'Hello',
    tagName: 'p',
    role: 'note',
    bounds: { x: 8 },
  })
  // The second paragraph has neither width nor height, and thus no bounds.
  expect(found[1]?.bounds).toBeNull()
})

test('as long as a page shows a message, nobody knows whether a click was carried out', async () => {
  await page.setContent('<button onclick="alert(1)">Ask</button>')
  // Waiting starts before the click, so that the message can't be missed. It also keeps Playwright
  // from closing the message by itself.
  const message = page.waitForEvent('dialog')
  await expect(cdpClickSelector(address, 'button')).rejects.toThrow('may have been carried out')
  await (await message).dismiss()
})

test('a page can be read and seen as soon as it was opened', async () => {
  await page.route('http://pages.test/*', route =>
    route.fulfill({ contentType: 'text/html', body: `<h1>${route.request().url().slice(-3)}</h1>` }),
  )
  // The second round would find the heading `one` if the command returned before the new page had
  // replaced the old one.
  for (const title of ['one', 'two']) {
    await cdpNavigate(address, `http://pages.test/${title}`)
    expect(await cdpQuerySelector(address, 'h1')).toMatchObject([{ text: title }])
    expect(await cdpScreenshot(address)).toBeTruthy()
  }
})

// Browsers ignore blanks in front of an address and the case of its scheme, so the second one
// would open the file just like the first.
test.each(['file:///etc/passwd', ' FILE:/etc/passwd', 'view-source:file:///etc/passwd', '/etc/passwd'])(
  'no file of this computer is opened: %s',
  async url => {
    await expect(cdpNavigate(address, url)).rejects.toThrow('begin with http:// or https://')
    expect(page.url()).toBe('about:blank')
  },
)

test('what can’t be opened or is gone is a failure', async () => {
  await expect(cdpNavigate(address, 'http://127.0.0.1:1/')).rejects.toThrow('ERR_')
  // This test has to stay the last, since the others need the page that is closed here.
  await page.close()
  await expect(cdpScreenshot(address)).rejects.toThrow('can’t be reached')
})
