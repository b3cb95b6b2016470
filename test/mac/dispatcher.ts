import { spawnSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type { Page } from 'playwright-core'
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
  /** Which application gets pointer and keys. */
  front: () => string
  /** What went to another one than the page's. */
  readonly astray: Asked[]
}

const BROWSER = 'com.google.Chrome'

/** Hands on what it is asked, and what the test answers, until its input closes. */
const program = (port: number) => `#!/bin/bash
exec 3<>/dev/tcp/127.0.0.1/${port}
echo "{\\"pid\\": $$}" >&3
cat <&3 &
cat >&3
kill $!
`

/**
 * Stands in for `tvk-dispatch`, in a copy of the application that has it. The window of the other application is a
 * real page that fills the display, and what would be pressed on a Mac is pressed there. While there is none, it keeps
 * silent.
 */
export async function installDispatcher(home: Home, name = 'tvk-dispatch') {
  const other: Other = { page: null, front: () => BROWSER, astray: [] }
  let pid = 0
  const server = createServer(socket => {
    socket.on('error', () => {})
    createInterface(socket).on('line', async line => {
      const asked: Asked & { readonly pid?: number } = JSON.parse(line)
      if (asked.pid) pid = asked.pid
      if (!other.page) return
      const answer = await carryOut(other, other.page, asked).catch(error => ({
        ok: false,
        error: String(error),
      }))
      socket.write(`${JSON.stringify({ id: asked.id, ...answer })}\n`)
    })
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const { main, resources } = copyApplication(home)
  const path = join(resources, name)
  writeFileSync(path, program((server.address() as AddressInfo).port), { mode: 0o755 })
  return {
    other,
    path,
    pid: () => pid,
    /** One that nobody has buried yet has ended as well. */
    isRunning: () =>
      /^[^Z]/.test(spawnSync('ps', ['-o', 'stat=', '-p', `${pid}`], { encoding: 'utf8' }).stdout),
    main,
    end: () => void server.close(),
  }
}

const KEYS: Readonly<Record<number, string>> = { 36: 'Enter', 48: 'Tab', 51: 'Backspace', 53: 'Escape' }

/** Pointer and keys go wherever the user is. */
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
  if (cmd === 'windows') return { ok: true, windows: [await windowOf(page)] }
  if (!input) return carryOutOnControls(page, asked)
  if (x !== undefined) pointer = { x, y }
  if (other.front() === BROWSER) await input(page, asked)
  else other.astray.push(asked)
  return { ok: true }
}

const windowOf = async (page: Page) => ({
  ...{ ownerName: 'Google Chrome', bundleId: BROWSER, pid: 1, title: await page.title() },
  ...{ x: 0, y: 0, ...page.viewportSize(), isOnscreen: true, layer: 0 },
})

async function carryOutOnControls(page: Page, { cmd, ref, action, text, expect }: Asked) {
  const controls = page.locator('button, input')
  if (cmd === 'axSnapshot' || cmd === 'snapshot') {
    const elements = await controls.evaluateAll(all =>
      all.map((control, index) => ({
        ref: index,
        role: control.matches('input') ? 'AXTextField' : 'AXButton',
        name: control.ariaLabel ?? control.textContent ?? '',
        enabled: !control.matches(':disabled'),
      })),
    )
    return { ok: true, elements }
  }
  if (cmd !== 'axPerform' && cmd !== 'perform') return { ok: false, error: `unknown command ${cmd}` }
  const control = controls.nth(ref)
  const name = await control.evaluate(each => each.ariaLabel ?? each.textContent)
  if (name !== expect) {
    return {
      ok: false,
      error: `the window changed — control ${ref} is now '${name}', not '${expect}'. Nothing was done.`,
    }
  }
  await (action === 'setValue' ? control.fill(text) : control.click())
  return { ok: true, performed: `${action} ${name}` }
}
