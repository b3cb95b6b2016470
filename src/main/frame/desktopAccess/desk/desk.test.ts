/*
 * Drives the adapter on a display started for these tests and reads the effect back from a text
 * area in another application. Display, text area and adapter are shared, and each test builds on
 * the text that the one before has left, so their order matters. The last one ends the display,
 * after which nothing else could run.
 */
import { inflateSync } from 'node:zlib'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startDisplay } from '../../../../../test/display.ts'
import { captureForModel, getPlatformAdapter } from '../index.ts'

let display: Awaited<ReturnType<typeof startDisplay>>
let other: Awaited<ReturnType<typeof display.open>>
beforeAll(async () => {
  display = await startDisplay('1920x1080')
  // The desk process gets a copy of this environment when it is forked, so this has to come before
  // the first job.
  Object.assign(process.env, display.env)
  other = await display.open('<textarea autofocus style="position:fixed;inset:0;width:100%;height:100%">')
})
afterAll(() => display.end())

const adapter = getPlatformAdapter()
const text = () => other.page.locator('textarea').inputValue()

test('a text arrives in another application as it was given, with capitals, signs and lines', async () => {
  expect(await adapter.dispatchClick(300, 400, 'left', 1)).toMatchObject({ delta: 0 })
  // Keys are lost until the window has the focus.
  await expect
    .poll(async () => {
      // Several x may arrive before the poll ends, so everything is selected afterwards and the
      // letter replaces it.
      await adapter.dispatchKey('x')
      return text()
    })
    .toContain('x')
  await adapter.dispatchKey('ctrl+a')
  const letter = 'Dear Ada,\nThe lamps: 3 @ 9.50 (+20%)? "Yes" {ok} ~ C:\\x_y|z\r\nBye'
  await adapter.dispatchType(letter)
  // The pair \r\n is typed as one Enter, so the \r never arrives.
  await expect.poll(text).toBe(letter.replace('\r', ''))
  await adapter.dispatchKey('ctrl+a')
  await adapter.dispatchKey('Back_Space')
  await expect.poll(text).toBe('')
  // The arrow moves the caret before the 'a', so the 1 lands between '?' and 'a'.
  for (const key of ['+', '?', 'a', 'ArrowLeft', '1']) await adapter.dispatchKey(key)
  await expect.poll(text).toBe('+?1a')
  await adapter.dispatchKey('ctrl+a')
  await adapter.dispatchKey('delete')
})

test('nothing is pressed where the pointer can’t get to', async () => {
  // The display is 1920 wide, so the pointer stays far more than two pixels from 5000, and the
  // click fails before a button goes down.
  await expect(adapter.dispatchClick(5000, 400, 'left', 1)).rejects.toThrow('Nothing was pressed')
  await expect(adapter.dispatchDrag(300, 5000, 10, 10)).rejects.toThrow('Nothing was pressed')
})

test('what can’t be typed or pressed is refused before the first key, and the next works', async () => {
  // The whole text is checked first, so not even the 'Gr' before the 'ü' is typed.
  await expect(adapter.dispatchType('Grüße 🙂')).rejects.toThrow('“ü”, which can’t be typed on Linux')
  await expect(adapter.dispatchKey('f13')).rejects.toMatchObject({
    sentence: 'This computer has no such key or place, so this ended there.',
  })
  // The unknown key has ended the desk process, so this also shows that a new one is started.
  await adapter.dispatchType('ok')
  await expect.poll(text).toBe('ok')
})

test('typing ends between two letters when it is no longer wanted', async () => {
  const stop = new AbortController()
  // These are 1950 letters with a pause of 4 ms after each, which leaves several seconds to abort
  // in.
  const typing = adapter.dispatchType('A long letter. '.repeat(130), { signal: stop.signal })
  await expect.poll(async () => (await text()).length).toBeGreaterThan(20)
  stop.abort(new Error('Escape was pressed.'))
  await expect(typing).rejects.toThrow('Escape was pressed.')
  const typed = await text()
  expect(typed.length).toBeLessThan(1500)

  const atOnce = new AbortController()
  const unwanted = adapter.dispatchType('Not this', { signal: atOnce.signal })
  atOnce.abort(new Error('Escape was pressed.'))
  await expect(unwanted).rejects.toThrow('Escape was pressed.')
  // If anything of 'Not this' had been typed, it would stand before this b.
  await adapter.dispatchType('b')
  await expect.poll(text).toBe(`${typed}b`)
})

test('a model gets the screen at its own size, without holes', async () => {
  const { screenshotB64, transform } = await captureForModel({ x: 10, y: 10, width: 100, height: 100 })
  expect(transform).toMatchObject({ ratio: 2 / 3, modelSpaceDims: { width: 1280, height: 720 } })
  const png = Buffer.from(screenshotB64, 'base64')
  // The signature and the header chunk of a PNG take 33 bytes. The next chunk's length stands
  // there, and its data begins at 41.
  const rows = inflateSync(png.subarray(41, 41 + png.readUInt32BE(33)))
  // A row is 5121 bytes: one for the filter, then 1280 pixels of four bytes.
  const pixelAt = (x: number, y: number) => [...rows.subarray(y * 5121 + 1 + x * 4).subarray(0, 4)]
  // At the ratio of 2/3 these are the desktop's points 375, 375 in the text area and 1800, 1050
  // outside it.
  expect([pixelAt(250, 250), pixelAt(1200, 700)]).toEqual([
    [255, 255, 255, 255],
    [0, 0, 0, 255],
  ])
})

test('a display that is gone is named, and ends nothing else', async () => {
  await other.close()
  display.end()
  const outcome = () => adapter.dispatchMove(1, 1).catch(error => error.message)
  // The first failures may only tell that the old process ended. A new one then finds no display.
  await expect.poll(outcome).toContain('can reach no display')
  expect(await adapter.cursorLocation()).toBeNull()
})
