/*
 * Runs notifications against a small shell script named notify-send, and checks that each way in
 * which it can end gives exactly one event. The mocks lead show() to the Linux desktop, and
 * becomeReady() has to run before a notification is constructed.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { Notification } from './notification.ts'
import { becomeReady } from './ready.ts'

vi.mock('./host.ts', () => ({ platform: 'linux' }))
vi.mock('./person.ts', () => ({ hasPerson: () => false, onAct: () => {} }))
becomeReady()

const folder = mkdtempSync(join(tmpdir(), 'duvevov-notify-'))
const program = join(folder, 'notify-send')
// The search path is replaced, not extended, so a notify-send that is installed here can't answer
// instead.
vi.stubEnv('PATH', folder)
afterEach(() => rmSync(program, { force: true }))
afterAll(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

test.skipIf(process.platform === 'win32').each([
  ['is missing', '', 'failed'],
  ['doesn’t know an option', 'echo "Unknown option --action" >&2; exit 1', 'failed'],
  ['is pressed', 'echo default', 'click'],
  ['is closed', 'exit 0', 'close'],
])('a notification whose program %s ends once, and as it was', async (_what, script, end) => {
  if (script) writeFileSync(program, `#!/bin/sh\n${script}\n`, { mode: 0o700 })
  const ends: string[] = []
  const notification = new Notification({ title: 'Waiting' })
  for (const name of ['failed', 'click', 'close']) notification.on(name, () => ends.push(name))
  notification.show()
  await vi.waitFor(() => expect(ends).not.toEqual([]))
  // Gives a second, unwanted event one more turn to arrive before the list is compared.
  await new Promise(setImmediate)
  expect(ends).toEqual([end])
})
