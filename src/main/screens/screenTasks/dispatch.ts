import type { CuAction, ScreenPoint } from '../../../contract/index.ts'
import { canonicalCombo, type DispatchReadback, getPlatformAdapter } from '../../frame/desktopAccess/index.ts'
import { interactWithElement } from '../../services/browser/index.ts'
import { DIRECTIONS, whileInFront, withFreeEscape } from '../singleActions/index.ts'
import type { Seen } from './observe.ts'
import { type ActiveCuTask, restTask } from './task.ts'

// Carries single actions out. Whether they may be done has been decided before.

/** Why something wasn't done, or didn't go where it should. */
export interface CuDispatchResult {
  readonly refusedReason?: string
  /** The pointer has arrived elsewhere. */
  readonly isCoord?: boolean
  readonly detail?: DispatchReadback
}

interface Job {
  readonly task: ActiveCuTask
  readonly seen: Seen
  readonly action: CuAction
  /** Where the pointer goes on the desktop, and for a drag also where it ends. */
  readonly points: readonly ScreenPoint[]
}

/** How long a task waits at a time, in seconds. */
export const LONGEST_WAIT = 5
/** Points between where the pointer was sent and where it is. */
const MAX_MISS = 2
const BUTTONS = { right_click: 'right', middle_click: 'middle' } as const
const COUNTS = { double_click: 2, triple_click: 3 } as const

export async function dispatchNative(job: Job): Promise<CuDispatchResult> {
  const { task, action, points } = job
  const adapter = getPlatformAdapter()
  const [at, to] = points
  task.signal.throwIfAborted()
  switch (action.type) {
    case 'click_ref':
    case 'type_ref':
      return performSemantic(job)
    case 'type':
      await whileInFront(task.targetApp, task.signal, signal =>
        adapter.dispatchType(action.text ?? '', { signal }),
      )
      return {}
    case 'key':
      return press(action.key ?? '')
    case 'wait':
      await waitAsAsked(task, action)
      return {}
  }
  if (!at) return { refusedReason: `no coordinates for ${action.type}` }
  switch (action.type) {
    case 'mouse_move': {
      const detail = await adapter.dispatchMove(at.x, at.y)
      return missed(detail, distance => `move landed ${distance}px off target`)
    }
    case 'scroll': {
      const [dx, dy] = DIRECTIONS[action.scrollDirection ?? 'down'] ?? [0, 0]
      const amount = action.scrollAmount ?? 3
      await adapter.dispatchScroll(at.x, at.y, dx * amount, dy * amount)
      return {}
    }
    case 'left_click_drag':
      if (!to) return { refusedReason: 'incomplete drag' }
      return { detail: await adapter.dispatchDrag(at.x, at.y, to.x, to.y, task.signal) }
    default: {
      const button = BUTTONS[action.type as keyof typeof BUTTONS] ?? 'left'
      const count = COUNTS[action.type as keyof typeof COUNTS] ?? 1
      return missed(await adapter.dispatchClick(at.x, at.y, button, count, task.signal), clickMissed)
    }
  }
}

export const waitAsAsked = (task: ActiveCuTask, { durationSec = 1 }: CuAction): Promise<void> =>
  restTask(task, 1000 * Math.min(durationSec, LONGEST_WAIT))

async function press(combo: string): Promise<CuDispatchResult> {
  const send = () => getPlatformAdapter().dispatchKey(combo)
  const pressed = await (canonicalCombo(combo) === 'escape' ? withFreeEscape(send) : send())
  return pressed.ok ? {} : { refusedReason: pressed.reason || 'unsupported key' }
}

/**
 * Refuses where the pointer has missed its aim. If its place can't be read, the model sees in the next picture where it
 * went.
 */
function missed(
  detail: DispatchReadback,
  say: (distance: string, detail: DispatchReadback) => string,
): CuDispatchResult {
  if (!Number.isFinite(detail.delta) || detail.delta <= MAX_MISS) return { detail }
  return { refusedReason: say(detail.delta.toFixed(0), detail), isCoord: true, detail }
}

/** Says that the click was made, though beside its aim. Otherwise the model would click a second time. */
const clickMissed = (distance: string, { requested, observed }: DispatchReadback) =>
  `dispatch landed ${distance}px from target (requested ${requested.x},${requested.y}; observed ${Math.round(observed.x)},${Math.round(observed.y)}) — likely wrong display; re-aim. The click was made there: look what it did before you click again.`

/** Presses or fills a listed control, where no pointer can miss. */
async function performSemantic({ task, seen, action }: Job): Promise<CuDispatchResult> {
  const { type, ref, text } = action
  const element = seen.elements?.find(each => each.ref === ref)
  const isClick = type === 'click_ref'
  if (element && 'listing' in element) {
    const how = isClick ? 'press' : 'setValue'
    const done = await getPlatformAdapter().performOnElement(task.targetApp, element, how, text)
    if (done.ok) return {}
    return { refusedReason: `${done.error}${done.mayBeDone ? MAY_BE_DONE : ''}` }
  }
  if (!element || !seen.page) return { refusedReason: `element ${ref} isn't listed` }
  const how = isClick ? 'click' : 'type'
  const done = await interactWithElement(seen.page, element, { action: how, text }, task.signal)
  if (!done.ok) return { refusedReason: done.error }
  // What was to follow, such as “Send”, waits until the model has seen it.
  return done.holds === undefined ? {} : { refusedReason: MADE_ANOTHER }
}

const MADE_ANOTHER =
  'The text was typed, but the page has made something else of it. Look at what stands there now before you go on.'

const MAY_BE_DONE = ' It may have been done all the same: look before you do it again.'
