/*
 * Checks how a browser is chosen, how its page is read and how failures are worded, with only the
 * AppleScript call replaced. A test sets what macOS would print through mac.answer, and the real
 * code builds the script and parses that output. The answer is shared and isn't reset between
 * tests, so each test that runs scripts has to set its own first.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ScriptResult } from '../../../frame/desktopAccess/index.ts'
import { resolveReadableBrowser } from './choose.ts'
import { formatElements } from './elements.ts'
import { explainFailure } from './failures.ts'
import { readActivePage } from './readPage.ts'
import { evaluateInMatchingTab } from './tabs.ts'

/** What macOS answers to a script; it can't be asked where the tests run. */
const mac = vi.hoisted(() => ({ answer: (_script: string): ScriptResult => ({ ok: true, output: '' }) }))
// Vitest lifts this call above the imports, which is why mac comes from vi.hoisted. The rest of
// the module stays real, including howToLetControl and macOnlyGuard.
vi.mock('../../../frame/desktopAccess/index.ts', async original => ({
  ...(await original<object>()),
  // Looks mac.answer up at each call, so a test can change it midway.
  runAppleScript: async (script: string) => mac.answer(script),
}))

// Vitest would run a function returned from here as a cleanup, and a spy is one: void prevents
// that.
beforeEach(() => void vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin'))
afterEach(() => void vi.restoreAllMocks())

const answering = (output: string) => {
  mac.answer = () => ({ ok: true, output })
}

test.each([
  [{ number: 12 }, 'Vivaldi', /Settings → Privacy → Allow JavaScript from Apple Events/],
  [{ number: 8 }, 'Safari', /then Settings → Developer → Allow JavaScript from Apple Events/],
  [{ number: -1743 }, 'Safari', /has not granted DuvevOV permission to control Safari/],
  [{ number: -1719 }, 'Safari', /^Safari has no open window/],
  [{ number: -600 }, 'Safari', /^Safari is not running any more/],
  [{ isLate: true }, 'Safari', /^Safari did not respond in time\. If macOS is asking/],
  [{ number: -2741 }, 'Safari', /^could not read the page from Safari — It said so$/],
])('a failure with %j of %s is explained', (failure, browser, sentence) => {
  // The row is spread last to override isLate. The late one has no number, so its sentence can't
  // come from the switch.
  expect(explainFailure({ ok: false, isLate: false, said: 'It said so', ...failure }, browser)).toMatch(
    sentence,
  )
})

test('the browser in front is read, else the one approved last, else the usual one, else any that runs', async () => {
  answering('com.apple.finder, com.google.Chrome, com.apple.Safari')
  const chosen = async (front: string, lastUsed?: string) =>
    (await resolveReadableBrowser({ frontmostBundleId: front, lastUsed }))?.name
  // Brave wins without being among those that run, as the one in front is taken before any script
  // is asked.
  expect(await chosen('com.brave.Browser', 'Safari')).toBe('Brave Browser')
  expect(await chosen('com.apple.TextEdit')).toBe('Google Chrome')
  expect(await chosen('com.duvevov', 'Safari')).toBe('Safari')
  // Vivaldi was used last but doesn't run, so the choice falls through to the later steps.
  expect(await chosen('com.duvevov', 'Vivaldi')).toBe('Google Chrome')
  answering('com.apple.finder')
  expect(await resolveReadableBrowser()).toBeNull()
})

test('a page is read whole, also from the browser that quotes what its scripts return', async () => {
  const url = 'https://a.example/'
  // Covers each clean-up at once: blanks at the ends, four line breaks that become two, and more
  // than 6000 characters.
  const page = JSON.stringify({ url, title: ' A ', result: ` one\n\n\n\ntwo "${'x'.repeat(7000)}` })
  // Stringified twice, as Arc is taken to answer here: the first parse gives a string, the second
  // the page.
  answering(JSON.stringify(page))
  const read = await readActivePage({ browser: 'Arc', url })
  expect(read).toMatchObject({
    ok: true,
    browser: 'Arc',
    title: 'A',
    text: expect.stringMatching(/^one\n\ntwo "x/),
  })
  expect(read.ok && read.text).toHaveLength(6000 + '\n…[truncated]'.length)

  // The address matches and a result is there, so only the trimmed text is empty. Without a
  // result, the error would be that the page changed.
  answering(JSON.stringify({ url, title: '', result: ' ' }))
  expect(await readActivePage({ browser: 'Safari', url })).toMatchObject({
    error: expect.stringContaining('no readable text'),
  })
  answering('missing value')
  expect(await readActivePage({ browser: 'Safari', url })).toMatchObject({
    error: 'unexpected response from Safari',
  })
})

test('a value comes from exactly one meeting’s tab, or from none', async () => {
  const evaluate = (match = ' abcd ', id = 'com.google.Chrome') =>
    evaluateInMatchingTab(id, match, 'a\nb("c")')
  let asked = ''
  mac.answer = script => {
    asked = script
    // Only the first separator splits address from value: the second one and the blank at the end
    // must survive.
    return { ok: true, output: 'https://meet.google.com/abcd\u001e"two"\u001elines ' }
  }
  expect(await evaluate()).toEqual({ ok: true, value: '"two"\u001elines ' })
  expect(asked).toContain('address contains "abcd"')
  // Here a line break becomes a blank, unlike in escapeForAppleScript, which keeps it.
  expect(asked).toContain('javascript "a b(\\"c\\")"')

  answering('\u001eNO_TAB\u001e')
  expect(await evaluate()).toMatchObject({ noMatch: true, error: 'no Google Chrome tab matched abcd' })
  answering('\u001eMULTI_TAB\u001e')
  expect(await evaluate()).toMatchObject({ multiMatch: true })
  // The meeting's address stands only in the query, so a search for it in the whole address would
  // wrongly pass.
  answering('https://a.example/?https://meet.google.com/abcd\u001e1')
  expect(await evaluate()).toMatchObject({ error: expect.stringContaining('outside the allowed origins') })
  expect(await evaluate('abc')).toMatchObject({ error: expect.stringContaining('"abc" is too unspecific') })
  expect(await evaluate('abcd', 'org.mozilla.firefox')).toMatchObject({ ok: false })
  // Replaces the platform set in beforeEach until afterEach restores it.
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32')
  expect(await evaluate()).toMatchObject({
    error:
      'Reading a meeting window in your browser is not available on Windows yet — it currently works on macOS. Nothing was attempted.',
  })
})

test('who reads a list of controls knows whether the page may have more', () => {
  const listed = (length: number) => {
    const elements = Array.from({ length }, (_, ref) => ({
      ref,
      role: 'link',
      name: `Lamp ${ref}`,
      at: 0,
      words: 0,
    }))
    return formatElements({ title: 'Lamps', url: 'https://a.example/', browser: 'B', elements })
  }
  // A full list of 60 may have been cut, so the note appears; 59 can't have been.
  expect(listed(60)).toContain('Lamp 59\nOnly the first 60 are listed.')
  expect(listed(59)).not.toContain('Only the first')
})
