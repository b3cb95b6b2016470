/*
 * Measures what the system tells about other applications, and how exactly the pointer goes where
 * it is sent. The readings of state only ask the adapter, after a delay if one is wanted. The two
 * tests of the pointer go through `withPointer`, which takes pointer and keys through `withInput`
 * and puts the pointer back at the end; they are refused while a task has the screen. Distances
 * and points that couldn't be measured end up as null in the reports.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { DispatchSample, ScreenPoint, SettleSample } from '../../../contract/index.ts'
import {
  DISPATCH_READBACK_SETTLE_MS,
  dTopology,
  getPlatformAdapter,
} from '../../frame/desktopAccess/index.ts'
import { withInput } from './actions.ts'

// Measurements with which users can see how well other applications can be reached.

const LONGEST_DELAY_MS = 10_000

const now = () => new Date().toISOString()

/** Waits, so that the user can go to another application first. */
async function later(delayMs = 0): Promise<void> {
  // At most 10 seconds, so a delay of 60,000 waits 10,000. Zero and negative numbers don't wait at
  // all.
  if (delayMs > 0) await sleep(Math.min(delayMs, LONGEST_DELAY_MS))
}

export async function readState(delayMs?: number) {
  await later(delayMs)
  const adapter = getPlatformAdapter()
  // Asked together, so that the three answers describe nearly the same moment.
  const [frontmost, keyWindow, focusedElement] = await Promise.all([
    adapter.getFrontmost(),
    adapter.getKeyWindow(),
    adapter.getFocusedElement(),
  ])
  return { measuredAt: now(), frontmost, keyWindow, focusedElement }
}

export async function readFocusedValue(delayMs?: number) {
  await later(delayMs)
  const adapter = getPlatformAdapter()
  const [frontmost, focusedElement] = await Promise.all([adapter.getFrontmost(), adapter.getFocusedElement()])
  return { measuredAt: now(), frontmost, focusedElement }
}

export async function readModal(appId: string) {
  const state = await getPlatformAdapter().getModalState(appId)
  return { measuredAt: now(), appId, ...state }
}

/** A point for the report; null if the pointer couldn't be read. */
const rounded = (point: ScreenPoint | null): ScreenPoint | null =>
  point && Number.isFinite(point.x) ? { x: Math.round(point.x), y: Math.round(point.y) } : null
/**
 * A distance is infinite where a position is missing; the report then has null.
 */
const roundedDistance = (distance: number) => (Number.isFinite(distance) ? Math.round(distance) : null)

/** Does something with the pointer, and moves it back afterwards. */
const withPointer = <Result>(work: () => Promise<Result>): Promise<Result> =>
  withInput(async () => {
    const adapter = getPlatformAdapter()
    const before = await adapter.cursorLocation()
    try {
      return await work()
    } finally {
      // Runs after a failure too, and still within `withInput`, so before the dispatcher is
      // stopped. If the first position wasn't known, the pointer stays where it is.
      if (before) await adapter.dispatchMove(before.x, before.y)
    }
  })

/**
 * Bounds share one coordinate space, so the offset of the display counts: one at x 800 with a
 * width of 600 has its centre at 1100.
 */
const centres = () =>
  getPlatformAdapter()
    .getDisplays()
    .map(({ id, bounds: { x, y, width, height } }) => ({ id, x: x + width / 2, y: y + height / 2 }))

/** Sends the pointer to the middle of each display, and tells where it arrived. */
export const testInputDispatch = () =>
  withPointer(async () => {
    const results: DispatchSample[] = []
    for (const { id, x, y } of centres()) {
      const { requested, observed, delta } = await getPlatformAdapter().dispatchMove(x, y)
      results.push({
        displayId: id,
        requested: rounded(requested) ?? requested,
        observed: rounded(observed),
        deltaPx: roundedDistance(delta),
      })
    }
    return { measuredAt: now(), results }
  })

/**
 * Offsets from the centre. On a display of 800 by 600 they give 400, 300 and four points from 100,
 * 100 to 700, 500. On one narrower than 600 or lower than 400, the outer points lie beyond its
 * edge.
 */
const AROUND = [
  [0, 0],
  [-300, -200],
  [300, -200],
  [-300, 200],
  [300, 200],
] as const

/** Measures how long the pointer takes to arrive on macOS, at five points of each display. */
export const probeInput = () =>
  withPointer(async () => {
    const { ok: _ok, id: _id, ...cgTopology } = await dTopology()
    const samples: SettleSample[] = []
    for (const { id, x, y } of centres()) {
      // One after the other, since there is only one pointer and each sample has to wait for it.
      for (const [dx, dy] of AROUND) samples.push(await probe(id, { x: x + dx, y: y + dy }))
    }
    const displays = getPlatformAdapter().getDisplays()
    return { measuredAt: now(), settleMs: DISPATCH_READBACK_SETTLE_MS, cgTopology, displays, samples }
  })

/**
 * Reads the position three times: with the move itself, after the settling time, and 100 ms later.
 * `deltaSettled` uses the last reading, and `readsAgree` tells whether the pointer had come to
 * rest between the last two.
 */
async function probe(displayId: number, requested: ScreenPoint): Promise<SettleSample> {
  const adapter = getPlatformAdapter()
  const { observed, delta } = await adapter.dispatchMove(requested.x, requested.y)
  await sleep(DISPATCH_READBACK_SETTLE_MS)
  const first = await adapter.cursorLocation()
  await sleep(100)
  const second = await adapter.cursorLocation()
  // A missing reading counts as infinitely far, so it gives a null distance and never agrees.
  // Readings at 400, 300 and 401, 301 are about 1.4 apart, within the 2 allowed.
  const apart = (one: ScreenPoint | null, other: ScreenPoint | null) =>
    one && other ? Math.hypot(one.x - other.x, one.y - other.y) : Number.POSITIVE_INFINITY
  return {
    displayId,
    requested: rounded(requested) ?? requested,
    immediateObserved: rounded(observed),
    settledRead1: rounded(first),
    settledRead2: rounded(second),
    deltaImmediate: roundedDistance(delta),
    deltaSettled: roundedDistance(apart(requested, second)),
    readsAgree: apart(first, second) <= 2,
  }
}
