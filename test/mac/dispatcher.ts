import { join } from 'node:path'
import type { ElementHandle, Page } from 'playwright-core'
import { installCompanion } from '../companion.ts'
import { copyApplication } from '../copyApplication.ts'
import type { Home } from '../home.ts'

interface Asked {
  readonly id: number
  readonly cmd: string
  readonly x: number
  readonly y: number
  readonly button: 'left' | 'right' | 'middle'
  readonly count: number
  readonly keycode: number
  readonly ref: number
  readonly action: string
  readonly text: string
  readonly expect: string
}

interface Other {
  page: Page | null
  /** The application that gets pointer and keys. */
  front: () => string
  /** What has gone to other applications. */
  readonly astray: Asked[]
}

const BROWSER = 'com.google.Chrome'

/**
 * Stands in for `tvk-dispatch`, in a copy of the application. The other application's window is a real page that fills
 * the display, and clicks and keys are carried out there. As long as there is no page, it doesn't answer.
 */
export async function installDispatcher(home: Home, name = 'tvk-dispatch') {
  const other: Other = { page: null, front: () => BROWSER, astray: [] }
  const { main, resources } = copyApplication(home)
  const path = join(resources, name)
  const companion = await installCompanion<Asked>(path, async (asked, answer) => {
    if (!other.page) return
    const done = await carryOut(other, other.page, asked).catch(error => ({
      ok: false,
      error: String(error),
    }))
    answer(`${JSON.stringify({ id: asked.id, ...done })}\n`)
  })
  return { ...companion, other, path, main, resources }
}

const KEYS: Readonly<Record<number, string>> = { 36: 'Enter', 48: 'Tab', 51: 'Backspace', 53: 'Escape' }

/** Commands for pointer and keys. They go to the application in front. */
const INPUT: Readonly<Record<string, (page: Page, asked: Asked) => Promise<void>>> = {
  move: ({ mouse }, { x, y }) => mouse.move(x, y),
  click: ({ mouse }, { x, y, button, count }) => mouse.click(x, y, { button, clickCount: count }),
  type: ({ keyboard }, { text }) => keyboard.insertText(text),
  key: ({ keyboard }, { keycode }) => keyboard.press(KEYS[keycode] ?? ''),
}

let pointer = { x: 0, y: 0 }

async function carryOut(other: Other, page: Page, asked: Asked) {
  const { cmd, x, y } = asked
  const input = INPUT[cmd]
  if (cmd === 'cursor') return { ok: true, observed: pointer }
  if (cmd === 'address') return { ok: true, address: page.url() }
  if (cmd === 'axNameAt' || cmd === 'nameAt') return { ok: true, name: await nameAt(page, asked) }
  if (cmd === 'windows') return { ok: true, windows: [await windowOf(page)] }
  if (!input) return carryOutOnControls(page, asked)
  if (x !== undefined) pointer = { x, y }
  if (other.front() === BROWSER) await input(page, asked)
  else other.astray.push(asked)
  return { ok: true }
}

/** The name of the control at a point. On Windows, the browser's own bars lie above the page. */
const nameAt = (page: Page, { cmd, x, y }: Asked) =>
  page.evaluate(
    ([left, top, hasBars]) => {
      const bars = hasBars ? outerHeight - innerHeight : 0
      return document.elementFromPoint(left, top - bars)?.closest('button')?.textContent
    },
    [x, y, cmd === 'nameAt'] as const,
  )

const windowOf = async (page: Page) => ({
  ...{ ownerName: 'Google Chrome', bundleId: BROWSER, pid: 1, title: await page.title() },
  ...{ x: 0, y: 0, ...page.viewportSize(), isOnscreen: true, layer: 0 },
})

/** The controls of the last listing: a number means the one that stood there then, as in the real programs. */
let listed: readonly ElementHandle[] = []

async function carryOutOnControls(page: Page, { cmd, ref, action, text, expect }: Asked) {
  if (cmd === 'axSnapshot' || cmd === 'snapshot') {
    listed = await page.locator('button, input').elementHandles()
    const elements = await Promise.all(
      listed.map(async (control, index) => ({ ref: index, ...(await control.evaluate(described)) })),
    )
    return { ok: true, elements }
  }
  if (cmd !== 'axPerform' && cmd !== 'perform') return { ok: false, error: `unknown command ${cmd}` }
  const control = listed[ref]
  if (!control || !(await control.evaluate(each => each.isConnected))) {
    return { ok: false, error: 'the window changed — that control is gone. Nothing was done.' }
  }
  const { name } = await control.evaluate(described)
  if (name !== expect) {
    return {
      ok: false,
      error: `the window changed — control ${ref} is now '${name}', not '${expect}'. Nothing was done.`,
    }
  }
  await (action === 'setValue' ? control.fill(text) : control.click())
  return { ok: true, performed: `${action} ${name}` }
}

function described(node: Node) {
  const control = node as Element
  return {
    role: control.matches('input') ? 'AXTextField' : 'AXButton',
    name: control.ariaLabel ?? control.textContent ?? '',
    enabled: !control.matches(':disabled'),
  }
}
