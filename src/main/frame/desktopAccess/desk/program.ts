import { type ChildProcess, fork } from 'node:child_process'
import { createRequire } from 'node:module'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import type { ScreenPoint } from '../../../../contract/index.ts'
import { ExplainedError } from '../../errors/index.ts'

// The library for pointer and keys blocks for ten milliseconds with each call, and ends its process when the display is
// gone or lacks a key. So it runs in a process of its own, which loads this same file.

type Library = typeof import('robotjs')
export type PointerButton = 'left' | 'right' | 'middle'

/**
 * The pause between two letters. This is faster than anyone types, and slow enough for applications that react to each
 * letter.
 */
const PAUSE_MS = 4

const SIGN = /^[!-/:-@[-`{-~]$/

/** How far beside its goal the pointer may arrive. Windows rounds its place. */
const MOST_BESIDE = 2

/** What the process can do. Points and sizes are in the library's unit: pixels, or points on macOS. */
const jobs = {
  load: () => {},
  position: (robot: Library) => robot.getMousePos(),
  move(robot: Library, { x, y }: ScreenPoint) {
    // The library reads the arrangement of the displays only once by itself, and would miss its goal after a change.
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
  drag(
    robot: Library,
    {
      from,
      to,
      button,
    }: { readonly from: ScreenPoint; readonly to: ScreenPoint; readonly button: PointerButton },
  ) {
    reach(robot, from)
    robot.mouseToggle('down', button)
    try {
      robot.dragMouse(to.x, to.y)
    } finally {
      robot.mouseToggle('up', button)
    }
  },
  /** Scrolls by notches. Positive numbers mean right and up, while the library scrolls left for them. */
  scroll(robot: Library, { at, x, y }: ScreenPoint & { readonly at: ScreenPoint }) {
    reach(robot, at)
    const unit = process.platform === 'win32' ? 120 : 1
    robot.scrollMouse(-x * unit, y * unit)
  },
  tap(robot: Library, { key, modifiers }: { readonly key: string; readonly modifiers: readonly string[] }) {
    // When a sign is typed as text, the library finds the Shift that it needs. Together with other keys it doesn't, but
    // the plus on the number pad needs none.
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
      // Windows wants the two halves of an emoji one after the other.
      else robot.unicodeTap(unit.charCodeAt(0))
      await sleep(pauseMs)
    }
  },
}

/**
 * Moves the pointer, and fails if it doesn't arrive. The user may hold the mouse, or a display may be gone, and a click
 * would then hit something that nobody has looked at.
 */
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

/** Messages to the process: work to do, or work to stop. */
export type Call =
  { readonly id: number; readonly name: JobName; readonly order: unknown } | { readonly stop: number }
export type Reply = { readonly id: number } & (
  | { readonly result: unknown }
  | { readonly error: string; readonly isMissing: boolean }
)

const MARK = 'DUVEVOV_DESK'

/** Starts the process, without the options that this one was started with. */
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
      // Without this, the library first tries the display :0, which may be somebody else's. Its type declaration lacks
      // the function.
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

/** Throws if a text has signs that can't be typed. This is checked first, since half a text is worse than none. */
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
    // X reports an error only with its next answer, and ends the process then. Asking now keeps that from hitting the
    // next work.
    if (process.platform === 'linux') library?.getMousePos()
    tell({ id, result })
  } catch (error) {
    tell({ id, error: (error as Error).message, isMissing: !library && !(error instanceof ExplainedError) })
  }
  running.delete(id)
}

if (process.env[MARK]) {
  process.on('message', serve)
  // Without this, the process would go on running after the application was killed.
  process.on('disconnect', () => process.exit())
}
