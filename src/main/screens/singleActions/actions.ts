import { setTimeout as sleep } from 'node:timers/promises'
import type { ScreenPoint } from '../../../contract/index.ts'
import {
  cdpClickSelector,
  cdpExecuteScript,
  cdpNavigate,
  cdpQuerySelector,
  cdpTypeText,
  hostOfTab,
  listTabs,
} from '../../frame/debugging/index.ts'
import {
  contains,
  getPlatformAdapter,
  normalizeKeyCode,
  resolveAppTarget,
  takePicture,
} from '../../frame/desktopAccess/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { inLine } from '../../frame/work/index.ts'
import { isBannedTitle, isConstitutionallyBannedTarget } from '../../records/governance/index.ts'
import { addressInFront, hostOf, isBrowser } from '../../services/browser/index.ts'
import { withFreeEscape } from './escape.ts'

export interface ControlAction {
  readonly actionType: string
  /** The application whose permission was checked. */
  readonly target: string
  readonly params: Readonly<Record<string, unknown>>
}

/** Actions that only look at something, and change nothing. */
export const LOOKING: readonly string[] = ['screenshot', 'cdpQuery']

/** Carries out one action, and gives its result. */
export function runAction(action: ControlAction, port: number, signal: AbortSignal): Promise<unknown> {
  return action.actionType.startsWith('cdp')
    ? runInBrowser(action, port, signal)
    : runOnDesktop(action, signal)
}

const textIn = (value: unknown): string => (typeof value === 'string' ? value : '')
const numberIn = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined

async function runInBrowser({ actionType, params }: ControlAction, port: number, signal: AbortSignal) {
  const tabs = await listTabs(port)
  const tab = params.tabId === undefined ? tabs[0] : tabs.find(({ id }) => id === params.tabId)
  if (!tab) {
    throw new ExplainedError('No Chrome tab available. Is Chrome running with --remote-debugging-port=9222?')
  }
  refuseBanned(hostOfTab(tab))
  // If the user has a local file open, a script or a link in it could reach all others.
  if (actionType !== 'cdpNavigate' && /^(view-source:)?file:/i.test(tab.url)) {
    throw new ExplainedError(
      'This tab shows a file of this computer, and agents work only in web pages. Nothing was done. Open a web page in it first.',
    )
  }
  const address = tab.webSocketDebuggerUrl
  const [selector, text, url] = [textIn(params.selector), textIn(params.text), textIn(params.url)]
  switch (actionType) {
    case 'cdpNavigate':
      refuseBanned(hostOfTab({ ...tab, url }))
      await cdpNavigate(address, url)
      return { navigated: url }
    case 'cdpScript':
      return cdpExecuteScript(address, textIn(params.expression), signal)
    case 'cdpClick':
      await cdpClickSelector(address, selector)
      return { clicked: selector }
    case 'cdpType':
      await cdpTypeText(address, text, signal)
      return { typed: text.length }
    case 'cdpQuery':
      return cdpQuerySelector(address, selector, numberIn(params.limit))
    default:
      throw new ExplainedError(`Unknown CDP action: ${actionType}`)
  }
}

export function refuseBanned(target: string | null): void {
  if (target && isConstitutionallyBannedTarget(target)) throw banned(target)
}

const banned = (target: string) =>
  new ExplainedError(
    `'${target}' deals with money or passwords, and agents may never look into it or use it. Nothing was done.`,
  )

/**
 * Throws if a browser shows a page that agents may not use. Its controls would be those of that page. Where a browser
 * doesn't tell the address, its window's title has to.
 */
export async function refuseBannedPage(appId: string): Promise<void> {
  if (!isBrowser(appId)) return
  const address = await addressInFront(appId)
  if (address !== null) return refuseBanned(hostOf(address))
  const target = (await getPlatformAdapter().listTargets()).find(each => each.appId === appId)
  const title = target?.windows.find(({ isOnscreen }) => isOnscreen)?.title ?? ''
  if (isBannedTitle(title)) throw banned(title)
}

let isTaken = false

/**
 * Takes pointer and keys for a long piece of work. Others who want them meanwhile are refused, since they would wait
 * for minutes.
 */
export const withInputAlone = <Result>(work: () => Promise<Result>): Promise<Result> =>
  withInput(async () => {
    isTaken = true
    try {
      return await work()
    } finally {
      isTaken = false
    }
  })

/** Prepares pointer and keys for a short piece of work. Others have to wait, since there is only one of each. */
export async function withInput<Result>(work: () => Promise<Result>): Promise<Result> {
  if (isTaken) {
    throw new ExplainedError(
      'A task is working on the screen, with pointer and keys. Stop it, or try again once it has ended.',
    )
  }
  return inLine('pointer and keys', async () => {
    const adapter = getPlatformAdapter()
    await adapter.startDispatcher()
    try {
      return await work()
    } finally {
      await adapter.stopDispatcher()
    }
  })
}

async function runOnDesktop(action: ControlAction, signal: AbortSignal): Promise<unknown> {
  const { actionType, target, params } = action
  if (actionType === 'screenshot') return takePicture(areaIn(params))
  if (actionType === 'activate') {
    const appId = textIn(params.appId) || target
    // On Windows the id can also have the number of a process, which doesn't matter here.
    if (appId.replace(/:\d+$/, '') !== target) {
      throw new ExplainedError(`Only '${target}' may be used with this permission, not '${appId}'.`)
    }
    const front = await bringToFront(target)
    return { activated: target, measuredFrontmost: front }
  }
  if (!Object.hasOwn(INPUT, actionType)) throw new ExplainedError(`Unknown desktop action: ${actionType}`)
  return withInput(async () => {
    signal.throwIfAborted()
    // Linux doesn't tell which application is in front. There it is only made sure that it isn't ours.
    const appId = process.platform === 'linux' ? null : await bringToFront(target)
    signal.throwIfAborted()
    return INPUT[actionType as keyof typeof INPUT]({ appId, params, signal })
  })
}

/** Brings an application to the front and answers its target id. On Windows that changes with each start. */
async function bringToFront(target: string): Promise<string> {
  const found = await resolveAppTarget(target)
  if (!found.ok) throw new ExplainedError(found.reason)
  refuseBanned(found.bundleId)
  await refuseBannedPage(found.bundleId)
  const { ok, reason } = await getPlatformAdapter().activateTarget(found.bundleId)
  if (!ok) throw new ExplainedError(reason ?? `Activation of '${target}' failed`)
  return found.bundleId
}

function areaIn({ x, y, width, height }: ControlAction['params']) {
  if ([x, y, width, height].every(side => numberIn(side) === undefined)) return undefined
  const { bounds } = getPlatformAdapter()
    .getDisplays()
    .find(({ primary }) => primary) ?? { bounds: { width: 0, height: 0 } }
  return {
    x: numberIn(x) ?? 0,
    y: numberIn(y) ?? 0,
    width: numberIn(width) ?? bounds.width,
    height: numberIn(height) ?? bounds.height,
  }
}

interface Input {
  /** The application in front, if the system tells it. */
  readonly appId: string | null
  readonly params: ControlAction['params']
  readonly signal: AbortSignal
}

const INPUT = {
  async moveMouse(input: Input) {
    const { x, y } = await placeOf(input)
    return (await getPlatformAdapter().dispatchMove(x, y)).observed
  },
  async click(input: Input) {
    const button = input.params.button
    const pressed = button === 'right' || button === 'middle' ? button : 'left'
    await click(input, pressed, 1)
    return { clicked: pressed }
  },
  async rightClick(input: Input) {
    await click(input, 'right', 1)
    return { clicked: 'right' }
  },
  async doubleClick(input: Input) {
    await click(input, 'left', 2)
    return { clicked: 'double' }
  },
  async scroll(input: Input) {
    const { direction = 'down', amount: given } = input.params
    const amount = numberIn(given) ?? 3
    const { x, y } = await placeOf(input)
    const [dx, dy] = DIRECTIONS[String(direction)] ?? [0, 0]
    await getPlatformAdapter().dispatchScroll(x, y, dx * amount, dy * amount)
    return { scrolled: direction, amount }
  },
  async keyTap({ params }: Input) {
    const key = normalizeKeyCode(textIn(params.key))
    const modifiers = Array.isArray(params.modifiers) ? params.modifiers.map(String) : []
    const press = () => getPlatformAdapter().dispatchKey([...modifiers, key].join('+'))
    const pressed = await (key === 'escape' ? withFreeEscape(press) : press())
    if (!pressed.ok) throw new ExplainedError(pressed.reason)
    return { key, modifiers }
  },
  async type({ appId, params, signal }: Input) {
    const text = textIn(params.text)
    const pauseMs = numberIn(params.delay) || undefined
    await whileInFront(appId, signal, until =>
      getPlatformAdapter().dispatchType(text, { signal: until, pauseMs }),
    )
    return { typed: text.length }
  },
}

/** Notches by direction. Positive numbers mean right and up. */
export const DIRECTIONS: Readonly<Record<string, readonly [dx: number, dy: number]>> = {
  left: [-1, 0],
  right: [1, 0],
  up: [0, 1],
  down: [0, -1],
}

async function click(input: Input, button: 'left' | 'right' | 'middle', count: 1 | 2): Promise<void> {
  const { x, y } = await placeOf(input)
  input.signal.throwIfAborted()
  await getPlatformAdapter().dispatchClick(x, y, button, count, input.signal)
}

/** The point that is given, or else that of the pointer. It has to lie in a window of the application. */
async function placeOf({ appId, params }: Input): Promise<ScreenPoint> {
  const adapter = getPlatformAdapter()
  const [x, y] = [numberIn(params.x), numberIn(params.y)]
  const point = x !== undefined && y !== undefined ? { x, y } : await adapter.cursorLocation()
  if (!point) throw new ExplainedError('The pointer can’t be found, so nothing was done.')
  if (!adapter.getDisplays().some(({ bounds }) => contains(bounds, point))) {
    // The pointer would stop at the edge of a display, and click what is there.
    throw new ExplainedError(`At ${point.x}, ${point.y} there is no display, so nothing was done.`)
  }
  if (!appId) return point
  const target = (await adapter.listTargets()).find(each => each.appId === appId)
  const isInside = target?.windows.some(({ bounds, isOnscreen }) => isOnscreen && contains(bounds, point))
  if (isInside) return point
  throw new ExplainedError(`At ${point.x}, ${point.y} there is no window of '${appId}', so nothing was done.`)
}

const LOOK_EVERY_MS = 200

/** Does something only as long as the application stays in front. The rest would otherwise go to another one. */
export async function whileInFront(
  appId: string | null,
  signal: AbortSignal,
  work: (until: AbortSignal) => Promise<void>,
): Promise<void> {
  const adapter = getPlatformAdapter()
  const away = new AbortController()
  const until = AbortSignal.any([signal, away.signal])
  const isDone = new AbortController()
  const watch = async () => {
    while (appId && !isDone.signal.aborted) {
      // A busy system may not answer in time, so it is asked twice.
      const front = (await adapter.getFrontmost()) ?? (await adapter.getFrontmost())
      if (front?.appId !== appId) {
        away.abort(new ExplainedError(`'${appId}' is no longer in front, so the typing ended there.`))
        return
      }
      await sleep(LOOK_EVERY_MS)
    }
  }
  void watch()
  try {
    await work(until)
  } finally {
    isDone.abort()
  }
}
