import { expect, test } from 'vitest'
import { fileSize, when } from './wording.ts'

test.each([
  [0, '0 B'],
  [999, '999 B'],
  [1000, '1.0 kB'],
  [9960, '10 kB'],
  [999_600, '1.0 MB'],
  [3.4e9, '3.4 GB'],
])('%d bytes are %s', (bytes, text) => {
  expect(fileSize(bytes)).toBe(text)
})

test('only what happened today goes without its date', () => {
  const now = new Date(2026, 2, 26, 18)
  expect(when(new Date(2026, 2, 26, 9, 5).toISOString(), now)).toBe('09:05')
  expect(when(new Date(2026, 2, 25, 9, 5).toISOString(), now)).toMatch(/25.*09:05/)
  expect(when(new Date(2025, 2, 26, 9, 5).toISOString(), now)).toMatch(/2025/)
  expect(when('long ago', now)).toBe('long ago')
})
