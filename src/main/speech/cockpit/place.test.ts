import { expect, test } from 'vitest'
import { placeFor } from './place.ts'

const MIDDLE = { x: 510, y: 220, width: 900, height: 640 }

// The display has 1920 × 1080.
test.each([
  ['nothing', {}, MIDDLE],
  ['half a place', { x: 3, y: 4 }, MIDDLE],
  ['no numbers', { x: '3', y: null, width: [], height: {} }, MIDDLE],
  ['a number beyond all', { ...MIDDLE, x: 1e300 }, MIDDLE],
  ['a place on it', { x: 20, y: 30, width: 700, height: 500 }, { x: 20, y: 30, width: 700, height: 500 }],
  [
    'a place over its edge',
    { x: 1900, y: -9, width: 900, height: 640 },
    { x: 1020, y: 0, width: 900, height: 640 },
  ],
  [
    'a display that is gone',
    { x: -4000, y: 100, width: 3000, height: 90 },
    { x: 0, y: 100, width: 1920, height: 480 },
  ],
])('with %s stored, the window opens whole on the display', (_, stored, expected) => {
  expect(placeFor(stored as object)).toEqual(expected)
})
