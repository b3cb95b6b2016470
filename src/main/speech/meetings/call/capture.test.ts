import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { startAudioTap } from './capture.ts'

const OK = `echo '{"id":1,"ok":true}'`
/** A program that stays until it is killed. */
const STAYS = 'exec sleep 60'

test.concurrent.each([
  ['is missing', null, 'no-helper'],
  ['hangs', STAYS, 'helper timeout'],
  ['refuses', `echo '{"id":1,"ok":false,"error":"NO_DISPLAY"}'; ${STAYS}`, 'NO_DISPLAY'],
  ['dies', 'exit 1', 'helper-exited'],
  ['sends garbage', `${OK}; head -c 3000000 /dev/urandom; ${STAYS}`, 'starved'],
  ['ends', `${OK}; echo '{"evt":"streamStopped","error":"gone"}'; ${STAYS}`, 'gone'],
])('a capture program that %s is noticed in time, and is gone soon', async (_what, does, reason) => {
  const folder = mkdtempSync(join(homedir(), 'capture-'))
  const pid = join(folder, 'pid')
  if (does) {
    writeFileSync(join(folder, 'tvk-audiotap'), `#!/bin/sh\necho $$ > ${pid}\n${does}\n`, { mode: 0o755 })
  }
  Object.assign(process, { resourcesPath: folder })
  // No mock: the start of another test would clear it.
  const ends: string[] = []
  const sound = { onFrame() {}, onSpeechStart() {}, onSpeechEnd() {} }
  startAudioTap({ bundleId: 'com.google.Chrome', windowTitleHint: undefined }, process.pid, {
    ...sound,
    onExit: reason => ends.push(reason),
  })
  await vi.waitFor(() => expect(ends).toEqual([reason]), { timeout: 20_000 })
  if (!existsSync(pid)) return
  const isRunning = () => process.kill(Number(readFileSync(pid, 'utf8')), 0)
  await vi.waitFor(() => expect(isRunning).toThrow('ESRCH'), { timeout: 10_000 })
})
