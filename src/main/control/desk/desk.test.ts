/*
 * Drives the platform adapter against a display started for the test, where another application
 * shows one textarea over its whole window, and reads back from there what arrived. The display's
 * variables must be in process.env before the first dispatch, since the desk process gets a copy
 * of them when it is forked.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startDisplay } from '../../../../test/display.ts'
import { getPlatformAdapter } from '../index.ts'

let display: Awaited<ReturnType<typeof startDisplay>>
let other: Awaited<ReturnType<typeof display.open>>
beforeAll(async () => {
  display = await startDisplay()
  Object.assign(process.env, display.env)
  other = await display.open('<textarea autofocus style="position:fixed;inset:0;width:100%;height:100%">')
})
afterAll(async () => {
  await other.close()
  display.end()
})

const adapter = getPlatformAdapter()
const text = () => other.page.locator('textarea').inputValue()

test('a text arrives in another application as it was given, with capitals, signs and lines', async () => {
  expect(await adapter.dispatchClick(300, 400, 'left', 1)).toMatchObject({ delta: 0 })
  const letter = 'Dear Ada,\nThe lamps: 3 @ 9.50 (+20%)? "Yes" {ok} ~ C:\\x_y|z\r\nBye'
  await adapter.dispatchType(letter)
  // Typing turns "\r\n" into a single "\n", so one Enter arrives.
  await expect.poll(text).toBe(letter.replace('\r', ''))
  await adapter.dispatchKey('ctrl+a')
  await adapter.dispatchKey('Back_Space')
  await expect.poll(text).toBe('')
})
