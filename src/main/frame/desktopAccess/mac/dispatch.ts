/*
 * Steers the pointer, keyboard and accessibility controls of a Mac by sending commands to one
 * companion process. Pointer, key and text commands and the window list pass through `input`,
 * which turns a refusal into an error. Moves, clicks and drags then wait and read the cursor back,
 * so that callers learn where the pointer ended. The accessibility functions hand the raw reply to
 * the readers of `elements.ts` instead, and an action first looks its control up by number.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { howToBuild } from '../../../../contract/companions.ts'
import type { ScreenPoint } from '../../../../contract/index.ts'
import { ExplainedError } from '../../errors/index.ts'
import type { AddressableElement, DispatchReadback, ElementAction } from '../adapter.ts'
import { type Command, companion, type Reply } from '../companion.ts'
import type { PointerButton } from '../desk/index.ts'
import { actionIn, controlByItsNumber, forgetNumbers, NAME_MS, nameIn, snapshotIn } from '../elements.ts'
import { windowsPassedAt } from '../ownWindows.ts'
import { readback } from '../readback.ts'

const INPUT_MS = 5000
const TYPING_MS = 15_000
const ELEMENTS_MS = 8000
/** How long the pointer needs to arrive. */
export const DISPATCH_READBACK_SETTLE_MS = 150
/**
 * Text is typed in pieces of this size, so that it can be stopped between them. macOS also takes no more at once. Between them, a
 * line end of Windows would be pressed twice.
 */
const PIECE = /[\s\S]{1,20}/gu

const dispatcher = companion(
  'tvk-dispatch',
  {
    missing: 'native dispatcher not found',
    remedy: howToBuild('tvk-dispatch'),
    notRunning: 'dispatcher not running',
    late: 'dispatch timeout: the application gave no answer',
    exited: 'dispatcher exited',
  },
  INPUT_MS,
  forgetNumbers,
)

export const { isRunning: isDispatcherRunning, start: startDispatcher, stop: stopDispatcher } = dispatcher

/**
 * Sends a command to the helper program. Without the permission macOS would ignore it, so the program checks that and
 * says so.
 */
async function input(command: Command, waitMs?: number): Promise<Reply> {
  const reply = await dispatcher.send(command, waitMs)
  if (!reply.ok) throw new ExplainedError(reply.error || 'macOS refused this.')
  return reply
}

/**
 * The cursor is read only after the pause, since an earlier reading could still give the old
 * place. If the position is unknown, `readback` answers NaN coordinates and an infinite delta.
 */
async function settled(requested: ScreenPoint): Promise<DispatchReadback> {
  await sleep(DISPATCH_READBACK_SETTLE_MS)
  return readback(requested, await dCursor())
}

export async function dMove(x: number, y: number): Promise<DispatchReadback> {
  await input({ cmd: 'move', x, y })
  return settled({ x, y })
}

export async function dClick(x: number, y: number, button: PointerButton, count: number) {
  await input({ cmd: 'click', x, y, button, count, through: windowsPassedAt({ x, y }) })
  return settled({ x, y })
}

export async function dDrag(x1: number, y1: number, x2: number, y2: number) {
  // Both ends are given, because an orb window counts as passed only if neither of them lies on
  // the orb.
  const through = windowsPassedAt({ x: x1, y: y1 }, { x: x2, y: y2 })
  await input({ cmd: 'drag', x1, y1, x2, y2, through })
  // Only the end is compared: asked for (30, 40) but found at (0, 0), the delta is 50.
  return settled({ x: x2, y: y2 })
}

export async function dScroll(x: number, y: number, dx: number, dy: number): Promise<void> {
  await input({ cmd: 'scroll', x, y, dx, dy })
}

export async function dType(text: string, signal?: AbortSignal, pauseMs = 0): Promise<void> {
  const plain = text.replaceAll('\r\n', '\n')
  // Without a pause, 45 characters go as 20, 20 and 5; with one, each goes alone. The `u` flag
  // counts whole code points, so no surrogate pair is split. An empty text matches nothing and
  // sends nothing.
  for (const piece of plain.match(pauseMs ? /[\s\S]/gu : PIECE) ?? []) {
    signal?.throwIfAborted()
    await input({ cmd: 'type', text: piece }, TYPING_MS)
    await sleep(pauseMs)
  }
}

export async function dKey(keycode: number, flags: number): Promise<void> {
  await input({ cmd: 'key', keycode, flags })
}

export async function dCursor(): Promise<ScreenPoint | null> {
  // Sent without `input`, so a reply that isn't ok doesn't throw here; one without a position
  // becomes null.
  const { observed } = await dispatcher.send({ cmd: 'cursor' })
  return (observed as ScreenPoint | undefined) ?? null
}

export const dTopology = (): Promise<Reply> => dispatcher.send({ cmd: 'topology' })

/** The windows, as the helper program lists them. */
export async function dWindows(): Promise<unknown> {
  await dispatcher.start()
  return (await input({ cmd: 'windows' })).windows
}

export async function dAxSnapshot(bundleId: string) {
  await dispatcher.start()
  const reply = await dispatcher.send({ cmd: 'axSnapshot', bundleId }, ELEMENTS_MS)
  return snapshotIn(bundleId, reply, 'accessibility query failed')
}

export async function dAxNameAt(bundleId: string, { x, y }: ScreenPoint) {
  return nameIn(await dispatcher.send({ cmd: 'axNameAt', bundleId, x, y }, NAME_MS))
}

export async function dAxPerform(
  bundleId: string,
  control: AddressableElement,
  action: ElementAction,
  text = '',
) {
  await dispatcher.start()
  const now = await controlByItsNumber(bundleId, control, () => dAxSnapshot(bundleId))
  // A control that can't be found ends the call before anything is performed. Otherwise the ref
  // from this lookup is sent, with the name found now as `expect`.
  if ('error' in now) return now
  const { ref, name: expect } = now
  return actionIn(
    await dispatcher.send({ cmd: 'axPerform', bundleId, ref, action, text, expect }, ELEMENTS_MS),
  )
}
