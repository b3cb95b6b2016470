/*
 * Checks `when` against a fixed present, 18:00 on 26 March 2026 (months count from 0), in whatever
 * time zone it runs.
 */
import { expect, test } from 'vitest'
import { when } from './wording.ts'

test('only what happened today goes without its date', () => {
  const now = new Date(2026, 2, 26, 18)
  expect(when(new Date(2026, 2, 26, 9, 5).toISOString(), now)).toBe('09:05')
  expect(when(new Date(2026, 2, 25, 9, 5).toISOString(), now)).toMatch(/25.*09:05/)
  expect(when(new Date(2025, 2, 26, 9, 5).toISOString(), now)).toMatch(/2025/)
  expect(when('long ago', now)).toBe('long ago')
})
