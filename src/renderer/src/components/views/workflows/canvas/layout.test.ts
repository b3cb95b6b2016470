/*
 * Checks the layout with small graphs whose places can be worked out by hand. The helpers build
 * steps and edges from single letters and turn the result into plain pairs of numbers. Where the
 * exact place doesn't matter, `apart` checks that no two nodes come too close.
 */
import { expect, test } from 'vitest'
import type { WorkflowStep } from '../../../../../../contract/index.ts'
import { lineInOrder } from '../../../../../../contract/lines.ts'
import {
  computeLayeredLayout,
  nearestPlace,
  type Place,
  placeForNext,
  wayAround,
  withPlaces,
} from './layout.ts'

/**
 * Has no place unless `more` gives one. The cast hides that other fields are missing, so code that
 * reads more of a step needs them added here.
 */
const step = (id: string, stepOrder: number, more: Partial<WorkflowStep> = {}) =>
  ({ id, stepOrder, nodeType: 'action', canvasX: null, canvasY: null, ...more }) as WorkflowStep

/**
 * `ra` is a way from step `r` to step `a`.
 */
const ways = (...pairs: string[]) =>
  pairs.map(pair => ({ fromStepId: pair[0] as string, toStepId: pair[1] as string }))

const placed = (steps: readonly WorkflowStep[]) => steps.map(({ canvasX, canvasY }) => [canvasX, canvasY])

/**
 * Compares each pair once. The limits are a little below the 240 by 180 of the grid, so they also
 * suit the layered layout, which has distances of its own.
 */
const apart = (places: readonly Place[]) =>
  places.every((a, index) =>
    places.slice(0, index).every(b => Math.abs(a.x - b.x) >= 200 || Math.abs(a.y - b.y) >= 150),
  )

test('steps without a place stand under those that lead to them, and on no other', () => {
  const steps = [step('r', 1), step('q', 2), step('a', 3), step('b', 4), step('c', 5)]
  // Both `b`, as the second below `r`, and `c`, as the first below `q`, want 460, 380. `b` comes
  // first and gets it; `c` has to move right, so it is left out of the exact comparison.
  const shown = withPlaces(steps, ways('ra', 'rb', 'qc'))
  expect(placed(shown).slice(0, 4)).toEqual([
    [220, 200],
    [460, 200],
    [220, 380],
    [460, 380],
  ])
  expect(apart(shown.map(({ canvasX, canvasY }) => ({ x: canvasX ?? 0, y: canvasY ?? 0 })))).toBe(true)

  // A step that has been moved stays where it is, and so do all others.
  const moved = steps.map(each => (each.id === 'a' ? { ...each, canvasX: 465, canvasY: 390 } : each))
  // `a` now covers the place of `b`. Without `shown`, `b` would be placed anew and pushed to 760,
  // 380.
  expect(placed(withPlaces(moved, ways('ra', 'rb', 'qc'), shown))[3]).toEqual([460, 380])
})

test('steps on a circle are shown, too', () => {
  // Neither step is a root, so both go to a row below the grid: 2 steps * 180 + 200 = 560.
  expect(placed(withPlaces([step('a', 1), step('b', 2)], ways('ab', 'ba')))).toEqual([
    [220, 560],
    [460, 560],
  ])
})

test('a chain is laid out straight below the trigger, and what follows a decision keeps its distance', () => {
  const steps = [step('a', 1), step('b', 2, { nodeType: 'decision' }), step('c', 3), step('d', 4)]
  const places = computeLayeredLayout(steps, ways('ab', 'bc', 'bd'))
  // The trigger's corner is put at y = 60. Its height of 50 and a gap of 80 give 190 for `a`, and
  // 190 + 80 + 80 give 350 for `b`.
  expect([places.get('a'), places.get('b')]).toEqual([
    { x: 300, y: 190 },
    { x: 300, y: 350 },
  ])
  expect(apart([...places.values()])).toBe(true)

  // A step in a service may have to ask what it does there, and is higher then.
  const inService = steps.map(each => ({ ...each, outputType: 'PlatformAction' as const }))
  // `a` is now 120 high instead of 80, hence 190 + 120 + 80.
  expect(computeLayeredLayout(inService, ways('ab', 'bc', 'bd')).get('b')?.y).toBe(390)

  const down = [...computeLayeredLayout(steps, ways('ab', 'bc', 'cd')).values()]
  expect(down.every(({ x, y }, index) => x === 300 && y > (down[index - 1]?.y ?? 0))).toBe(true)
})

test('new steps gather around the middle, none on another', () => {
  const places: Place[] = [{ x: 0, y: 0 }]
  for (let count = 0; count < 12; count++) places.push(nearestPlace({ x: 10, y: 10 }, places))
  expect(apart(places)).toBe(true)
  // A single row to the right would pass this limit by far, so the search has to go around the
  // middle in rings.
  expect(Math.max(...places.map(({ x, y }) => Math.hypot(x, y)))).toBeLessThan(600)
})

// Each letter adds a step: `d` a decision, `a` an action. In `daaa`, the second action goes beside
// the first at 540, 360, and the third below that one, as the step before the last is no longer a
// decision.
test.each([
  ['below the last one', [], 'aaa', '300,180 300,360 300,540'],
  ['beside the first after a decision', [], 'daaa', '300,180 300,360 540,360 540,540'],
  ['below a second decision', [], 'dda', '300,180 300,360 300,540'],
  ['below one that was dragged', [[40.3, 301.3]], 'aa', '40.3,482 40.3,662'],
  [
    'beside others in its way',
    [
      [300, 400],
      [300, 220],
    ],
    'a',
    '540,400',
  ],
])('as long as no way is drawn, a new step stands %s', (_where, there, kinds, expected) => {
  const steps = there.map(([canvasX, canvasY], index) => step(`${index}`, index + 1, { canvasX, canvasY }))
  for (const kind of kinds) {
    // Without edges, the last argument isn't used.
    const { x, y } = placeForNext(steps, [], { x: 0, y: 0 })
    const nodeType = kind === 'd' ? 'decision' : 'action'
    steps.push(step(`${steps.length}`, steps.length + 1, { nodeType, canvasX: x, canvasY: y }))
  }
  expect(placed(steps.slice(there.length)).join(' ')).toBe(expected)
  // With a way, it stands where the user looks.
  const way = { ...lineInOrder('0', '1'), inOrder: false }
  expect(placeForNext(steps, [way], { x: 900, y: 900 })).toEqual({ x: 900, y: 900 })
})

// The result is the free column plus half of a node's width: past the step at 300, that is 300 +
// 120 + 98 = 518 at its right, or 300 - 120 + 98 = 278 at its left.
test.each([
  ['to the next step', [300, 0], [300, 180], undefined],
  ['past a step', [300, 0], [300, 360], 518],
  ['past a step with another beside it', [300, 180], [300, 540], 278],
  ['from one column to another', [540, 0], [300, 360], 518],
  ['back up', [300, 360], [300, 180], 278],
  ['to the step beside', [300, 360], [540, 360], undefined],
] as const)('a way %s runs behind no step', (_where, [fromX, fromY], [toX, toY], expected) => {
  const places = [180, 360, 540].map(y => ({ x: 300, y }))
  const beside = { x: 420, y: 360 }
  // The additional step is there just for the third case. It blocks the right side, so the line
  // goes down at the left.
  const steps = fromY === 180 ? [...places, beside] : places
  expect(wayAround({ x: fromX, y: fromY }, { x: toX, y: toY }, steps)).toBe(expected)
})
