/*
 * Checks that a retry skips a waiting write once an earlier one in the same pass has written under
 * its name.
 */
import { expect, test } from 'vitest'
import { writeWaiting, writeWhenRoom } from './whenRoom.ts'

test('what waited for room isn’t written over something newer', () => {
  let isFull = true
  const told: string[] = []
  const tell = (text: string) =>
    writeWhenRoom('the end', () => {
      if (isFull) throw Object.assign(new Error(), { code: 'ENOSPC' })
      told.push(text)
    })
  writeWhenRoom('the minutes', () => {
    if (isFull) throw Object.assign(new Error(), { code: 'ENOSPC' })
    tell('ready')
  })
  tell('the disk is full')
  isFull = false
  // "the minutes" goes first and tells "ready", which removes the waiting "the end".
  writeWaiting()
  expect(told).toEqual(['ready'])
})
