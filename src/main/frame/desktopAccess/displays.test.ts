import { expect, test } from 'vitest'
import { modelToGlobal } from './capture.ts'
import { buildDisplayMap, displayForPoint, displayIndexForId } from './displays.ts'
import { boundsOf, targetsIn } from './targets.ts'

const display = (id: number, x: number, width: number) => ({
  id,
  bounds: { x, y: 0, width, height: 900 },
  scaleFactor: 1,
})

test('displays are numbered from the primary one on, and share no point', () => {
  const map = buildDisplayMap([display(7, -1600, 1600), display(3, 0, 1440), display(5, 1500, 800)], 3)
  expect([3, 7, 5, 4].map(id => displayIndexForId(id, map))).toEqual([1, 2, 3, -1])
  expect([-1, 0, 1439, 1440, 1500].map(x => displayForPoint(x, 0, map)?.id)).toEqual([7, 3, 3, undefined, 5])
  expect(map).toMatchObject({
    primaryIndex: 1,
    virtualBounds: { minX: -1600, minY: 0, maxX: 2300, maxY: 900 },
  })
  expect(buildDisplayMap([display(7, 0, 1)], 3).primaryIndex).toBe(0)
})

test.each([
  [{ ratio: 1280 / 2880, scaleFactor: 2, displayOrigin: { x: 0, y: 0 } }, [640, 400], { x: 720, y: 450 }],
  [
    { ratio: 1280 / 1920, scaleFactor: 1, displayOrigin: { x: -1920, y: 0 } },
    [1279, 719],
    { x: -1, y: 1079 },
  ],
])('what a model points at is found on the desktop', (transform, [x = 0, y = 0], point) => {
  const size = { width: 0, height: 0 }
  const whole = {
    ...transform,
    modelSpaceDims: size,
    physicalDims: size,
    mechanism: 'screencapture',
  } as const
  expect(modelToGlobal(x, y, whole)).toEqual(point)
})

test('an application is found with its windows, those on screen first', () => {
  const window = (
    title: string,
    isOnscreen: boolean,
    x: number,
    bundleId: string | null = 'com.example.notes',
  ) => ({
    ...{ ownerName: 'Notes', bundleId, pid: 4, title, isOnscreen, displayId: null },
    bounds: { x, y: 0, width: 10, height: 10 },
  })
  const targets = targetsIn([window('a', false, 1), window('b', true, 2), window('c', true, 3, null)])
  expect(targets.map(({ appId, windows }) => [appId, windows.length])).toEqual([
    ['com.example.notes', 2],
    ['Notes:4', 1],
  ])
  expect([0, 9].map(index => boundsOf(targets, 'Notes', index)?.x)).toEqual([2, 2])
  expect(boundsOf(targets, 'Mail')).toBeNull()
})
