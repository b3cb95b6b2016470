/*
 * Checks which widths modelWidth picks: 1600×1200 gives 1269, since its 46 × 34 tiles stay within
 * 1568.
 */
import { expect, test } from 'vitest'
import { modelWidth } from './capture.ts'

test.each([
  [2880, 1800, 1280],
  [1024, 768, 1024],
  [1600, 1200, 1269],
  [1280, 1024, 1225],
  [1080, 1920, 819],
])('a model sees a display of %d×%d as wide as it is sent: %d', (width, height, seen) => {
  expect(modelWidth({ width, height })).toBe(seen)
})
