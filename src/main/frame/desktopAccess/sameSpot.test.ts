/*
 * Shows web pages on a display of 1920 × 1080 that it starts itself, and checks which changes
 * between two pictures count as something else being there. Each case sets the page's content,
 * waits until the picture stands still, changes the page, waits again and compares. The cases
 * share one page, so each has to set it up anew before its first picture.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startDisplay } from '../../../../test/display.ts'
import { captureForModel, isSameSpot, isSameWindow } from './index.ts'

let display: Awaited<ReturnType<typeof startDisplay>>
let other: Awaited<ReturnType<typeof display.open>>
beforeAll(async () => {
  display = await startDisplay('1920x1080')
  Object.assign(process.env, display.env)
  // PAGE is declared further down, which works because this runs only after the whole module has
  // been evaluated.
  other = await display.open(PAGE, 1920, 1080)
})
afterAll(async () => {
  await other.close()
  display.end()
})

const NAMES = ['Ann', 'Ben', 'Cleo', 'Dan', 'Eve', 'Finn', 'Gus', 'Hal', 'Ida', 'Jo', 'Kim', 'Lou']
const PAGE = `<style>
  body { margin: 0; font: 16px sans-serif }
  div { height: 30px }
  button { position: absolute; left: 400px }
  #ad { position: fixed; left: 700px; top: 0; width: 300px; height: 120px; background: #fc0 }
  #cursor { position: absolute; left: 440px; top: 62px; width: 2px; height: 18px; background: #000; opacity: 0 }
</style>
<div></div><div></div><div>Page 1 of 7<button>Next page</button></div><div>All is gone then<button>Delete account</button></div>
${NAMES.map((name, index) => `<div>${name} wrote on ${index + 3} May<button>✕</button></div>`).join('')}
<p id=ad>Lamps</p><i id=cursor></i><p style="height: 3000px">`

const SCREEN = { x: 0, y: 0, width: 1920, height: 1080 }
/** A picture of the page once nothing changes in it any more. */
async function picture(): Promise<string> {
  // Two captures in a row, at least 200 ms apart, have to be equal. A page that never rests keeps
  // this going until the test times out.
  for (let last = ''; ; await sleep(200)) {
    const { screenshotB64 } = await captureForModel(SCREEN)
    if (screenshotB64 === last) return last
    last = screenshotB64
  }
}

/** Points of the page at which the model clicks. */
const NEXT = { x: 440, y: 71 }
/**
 * The third name's row covers 180 to 210, so 191 lies in it. Scrolling by 30, the height of a row,
 * puts an equal button at this point, and only the text beside it differs.
 */
const CROSS = { x: 410, y: 191 }
const EMPTY = { x: 1400, y: 191 }

test.each([
  ['nothing', NEXT, '', true],
  ['a cursor that blinks', NEXT, 'cursor.style.opacity = 1', true],
  ['an advertisement that moves', NEXT, 'ad.textContent = "Shoes"; ad.style.background = "#06c"', true],
  [
    'the button’s colours',
    NEXT,
    'document.querySelector("button").style = "background: #024; color: #fff"',
    true,
  ],
  ['the button', NEXT, 'scrollTo(0, 30)', false],
  ['the row of one button among equal ones', CROSS, 'scrollTo(0, 30)', false],
  ['the row in whose empty part the point lies', EMPTY, 'scrollTo(0, 30)', false],
])('what changes is %s', async (_what, { x, y }, change, isSame) => {
  await other.page.setContent(PAGE)
  const top = Number(await other.page.evaluate('outerHeight - innerHeight'))
  await other.page.evaluate('scrollTo(0, 0)')
  const before = await picture()
  await other.page.evaluate(change)
  // What the browser shows above the page moves it down by `top`. The comparison works in 1280 ×
  // 720, and 1920 / 1280 = 1.5, so x = 440 becomes about 293.
  const spot = { x: x / 1.5, y: (y + top) / 1.5 }
  expect(isSameSpot(before, await picture(), spot, { x: 0, y: 0, width: 1280, height: 720 })).toBe(isSame)
})

/**
 * The list on the left is the same in each chat, so only the heading and the text can reveal
 * another one.
 */
const chat = (name: string, said: string, more = '') =>
  `<style>body { margin: 0 0 0 400px; font: 16px sans-serif }</style>
  <ul style="position: absolute; left: 0">${NAMES.map(each => `<li>${each} wrote about lunch</li>`).join('')}</ul>
  <h1>${name}</h1><p>${said}</p><p>${more}</p>`

test.each([
  ['nobody does anything', chat('Ann', 'Hello, how are you?'), true],
  ['a message comes in', chat('Ann', 'Hello, how are you?', 'Are you there?'), true],
  ['the user opens another chat', chat('Ben', 'See you on Friday'), false],
])('a window in which %s', async (_what, then, isSame) => {
  await other.page.setContent(chat('Ann', 'Hello, how are you?'))
  const before = await picture()
  await other.page.setContent(then)
  expect(isSameWindow(before, await picture(), { x: 0, y: 0, width: 1280, height: 720 })).toBe(isSame)
})
