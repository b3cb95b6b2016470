import { type ChildProcess, fork } from 'node:child_process'
import { createRequire } from 'node:module'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import type { ScreenPoint } from '../../../contract/index.ts'
import { ExplainedError } from '../../errors/index.ts'

// The library for pointer and keys stands still for ten milliseconds with each call, and ends its process
// when the display is gone or lacks a key. So it lives in a process of its own, which loads this same file.

type Library = typeof import('robotjs')
export type PointerButton = 'left' | 'right' | 'middle'

/** Faster than anyone types, and slow enough for applications that do something with each letter. */
const PAUSE_MS = 4

const SIGN = /^[!-/:-@[-`{-~]$/

/** Windows counts places of the pointer in parts of the desktop. */
const MOST_BESIDE = 2

/** All points and sizes are the library's: pixels, on macOS points. */
const jobs = {
  load: () => {},
  position: (robot: Library) => robot.getMousePos(),
  move(robot: Library, { x, y }: ScreenPoint) {
    // It reads the arrangement of the displays only once by itself, and later would aim beside.
    robot.updateScreenMetrics()
    robot.moveMouse(x, y)
    return robot.getMousePos()
  },
  click(
    robot: Library,
    {
      at,
      button,
      count,
    }: { readonly at: ScreenPoint; readonly button: PointerButton; readonly count: number },
  ) {
    reach(robot, at)
    if (count >= 2) robot.mouseClick(button, true)
    if (count !== 2) robot.mouseClick(button)
  },
  drag(robot: Library, { from, to }: { readonly from: ScreenPoint; readonly to: ScreenPoint }) {
    reach(robot, from)
    robot.mouseToggle('down')
    try {
      robot.dragMouse(to.x, to.y)
    } finally {
      robot.mouseToggle('up')
    }
  },
  /** In notches: plus is right and up. The library has plus for left. */
  scroll(robot: Library, { at, x, y }: ScreenPoint & { readonly at: ScreenPoint }) {
    reach(robot, at)
    const unit = process.platform === 'win32' ? 120 : 1
    robot.scrollMouse(-x * unit, y * unit)
  },
  tap(robot: Library, { key, modifiers }: { readonly key: string; readonly modifiers: readonly string[] }) {
    // Typed, a sign finds its own Shift. With others held, the number pad has a plus without it.
    if (modifiers.length === 0 && SIGN.test(key)) robot.unicodeTap(key.charCodeAt(0))
    else robot.keyTap(process.platform === 'win32' && key === '+' ? 'numpad_+' : key, [...modifiers])
  },
  async type(
    robot: Library,
    { text, pauseMs = PAUSE_MS }: { readonly text: string; readonly pauseMs?: number },
    signal: AbortSignal,
  ) {
    const plain = text.replace(/\r\n?/g, '\n')
    refuseUntypable(plain)
    for (const unit of plain.split('')) {
      if (signal.aborted) return
      if (unit === '\n') robot.keyTap('enter')
      else if (unit === '\t') robot.keyTap('tab')
      // One half of an emoji after the other, as Windows wants it.
      else robot.unicodeTap(unit.charCodeAt(0))
      await sleep(pauseMs)
    }
  },
}

/** Nothing is pressed where nobody has looked: the user may hold the mouse, or a display has just gone. */
function reach(robot: Library, to: ScreenPoint): void {
  const { x, y } = jobs.move(robot, to)
  if (Math.max(Math.abs(x - to.x), Math.abs(y - to.y)) <= MOST_BESIDE) return
  throw new ExplainedError(
    `The pointer didn’t get to its place: it is at ${x}, ${y}, not at ${to.x}, ${to.y}. Nothing was pressed.`,
  )
}

type Jobs = typeof jobs
export type JobName = keyof Jobs
export type Order<Name extends JobName> = Parameters<Jobs[Name]>[1]
export type Outcome<Name extends JobName> = Awaited<ReturnType<Jobs[Name]>>

/** To the process: work, or the end of some. */
export type Call =
  { readonly id: number; readonly name: JobName; readonly order: unknown } | { readonly stop: number }
export type Reply = { readonly id: number } & (
  | { readonly result: unknown }
  | { readonly error: string; readonly isMissing: boolean }
)

const MARK = 'DUVEVOV_DESK'

/** Starts the process, without what this one was started with. */
export const startDesk = (): ChildProcess =>
  fork(fileURLToPath(import.meta.url), {
    execArgv: [],
    env: { ...process.env, [MARK]: '1' },
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
  })

let library: Library | undefined

function load(): Library {
  refuseWithoutDisplay()
  if (!library) {
    library = createRequire(import.meta.url)('robotjs') as Library
    if (process.platform === 'linux') {
      // It would try the display :0 first, whoever's that is. Its declaration doesn't have this.
      const { setXDisplayName } = library as Library & { setXDisplayName: (name: string) => void }
      setXDisplayName(String(process.env.DISPLAY))
    }
  }
  try {
    library.getDisplays()
  } catch (cause) {
    throw new ExplainedError(NO_DISPLAY, NO_DISPLAY, { cause })
  }
  return library
}

function refuseWithoutDisplay(): void {
  if (process.platform !== 'linux') return
  if (process.env.WAYLAND_DISPLAY || process.env.XDG_SESSION_TYPE === 'wayland') {
    throw new ExplainedError(
      'This desktop runs on Wayland, which lets no application use pointer and keys for another. Log in with X11 instead.',
    )
  }
  if (!process.env.DISPLAY) throw new ExplainedError(NO_DISPLAY)
}

const NO_DISPLAY = 'DuvevOV can reach no display here, so there is no pointer, no keyboard and no picture.'

/** Before the first key, since half a text is worse than none. */
function refuseUntypable(text: string): void {
  const isPlain = process.platform === 'linux'
  const [unknown] = (isPlain ? /[^\n\t -~]/u : /[^\n\t\P{Cc}]/u).exec(text) ?? []
  if (!unknown) return
  const sign = /\p{Cc}/u.test(unknown) ? 'a control character' : `“${unknown}”`
  const where = isPlain ? ' on Linux, where only plain English letters, digits and signs can' : ''
  throw new ExplainedError(`The text holds ${sign}, which can’t be typed${where}. Nothing was typed.`)
}

const running = new Map<number, AbortController>()

async function serve(call: Call): Promise<void> {
  if ('stop' in call) return running.get(call.stop)?.abort()
  const { id, name, order } = call
  const abort = new AbortController()
  running.set(id, abort)
  const tell = (reply: Reply) => process.send?.(reply)
  try {
    const job = jobs[name] as (robot: Library, order: unknown, signal: AbortSignal) => unknown
    const result = await job(load(), order, abort.signal)
    // X tells of errors only with its next answer, and would end the process in the middle of other work.
    if (process.platform === 'linux') library?.getMousePos()
    tell({ id, result })
  } catch (error) {
    tell({ id, error: (error as Error).message, isMissing: !library && !(error instanceof ExplainedError) })
  }
  running.delete(id)
}

if (process.env[MARK]) {
  process.on('message', serve)
  // It would otherwise outlive an application that was killed.
  process.on('disconnect', () => process.exit())
}
