/*
 * Runs companion() against small scripts written into a temporary folder, to show that each
 * command gets one answer, whether the program replies, is silent, exits or is stopped. The first
 * test starts, ends and restarts the same companion, so its steps depend on their order. The
 * second covers programs that fail to start.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { companion } from './companion.ts'

const folder = mkdtempSync(join(tmpdir(), 'duvevov-companion-'))
// Plain Node has no resourcesPath. companionPath reads it at each call, so programs written into
// this folder later are still found.
Object.assign(process, { resourcesPath: folder })
afterAll(() => rmSync(folder, { recursive: true }))

const wording = {
  missing: 'not found',
  remedy: 'Build it.',
  notRunning: 'not running',
  late: 'too late',
  exited: 'exited',
}

/** A program that answers in any order, and in pieces. */
const PROGRAM = `#!${process.execPath}
const waiting = []
require('node:readline').createInterface({ input: process.stdin }).on('line', line => {
  const { id, cmd } = JSON.parse(line)
  const reply = JSON.stringify({ id, ok: true, cmd }) + '\\n'
  if (cmd === 'end') process.exit()
  if (cmd === 'silence') return
  if (cmd === 'later') return waiting.push(reply)
  process.stdout.write('no JSON\\n\\n{"id":99,"ok":true}\\n' + reply + waiting.join('').slice(0, 9))
  setTimeout(() => process.stdout.write(waiting.splice(0).join('').slice(9)), 50)
})`

test('answers reach whoever asked, in whatever order and pieces they come; nobody waits for a program that is gone', async () => {
  const program = companion('speaker', wording, 5000)
  // The folder is still empty, so the path falls back to the application's own resources.
  await expect(program.start()).rejects.toThrow(`not found at ${join(process.cwd(), 'resources', 'speaker')}`)
  expect(await program.send({ cmd: 'a' })).toEqual({ ok: false, error: 'not running' })

  writeFileSync(join(folder, 'speaker'), PROGRAM, { mode: 0o755 })
  await program.start()
  // The program holds both 'later' replies until 'now' comes, then sends nine characters of them
  // and the rest 50 ms afterwards. So the cut line has to be joined again, and the noise and the
  // unknown id 99 skipped.
  const asked = ['later', 'later', 'now'].map(cmd => program.send({ cmd }))
  expect((await Promise.all(asked)).map(({ cmd }) => cmd)).toEqual(['later', 'later', 'now'])
  expect(await program.send({ cmd: 'silence' }, 50)).toMatchObject({ error: 'too late', mayBeDone: true })

  // 'end' exits without a reply, and that exit answers all three.
  const last = ['silence', 'silence', 'end'].map(cmd => program.send({ cmd }))
  expect(await Promise.all(last)).toEqual(Array(3).fill({ ok: false, error: 'exited', mayBeDone: true }))
  expect(program.isRunning()).toBe(false)

  // The program that is stopped here must not end the one that is started right after it.
  await program.start()
  program.stop()
  await program.start()
  expect(await program.send({ cmd: 'now' })).toMatchObject({ ok: true })

  // Stopping it must not leave anybody without an answer.
  const answer = program.send({ cmd: 'now' })
  // One answer is pending, so this only marks the program as unwanted. Reading the reply then
  // stops it.
  program.stop()
  expect(await answer).toMatchObject({ ok: true })
  expect(program.isRunning()).toBe(false)
})

test('a program that can’t be started says so', async () => {
  writeFileSync(join(folder, 'locked'), PROGRAM, { mode: 0o644 })
  await expect(companion('locked', wording, 5000).start()).rejects.toThrow(/can’t be started: .*Build it\./)
  // Unlike the locked file, this one does start, but kills itself within the 120 ms that start()
  // waits.
  writeFileSync(join(folder, 'distrusted'), '#!/bin/sh\nkill -9 $$', { mode: 0o755 })
  const distrusted = companion('distrusted', wording, 5000)
  await expect(distrusted.start()).rejects.toThrow('ended as soon as it was started. Build it.')
  expect(distrusted.isRunning()).toBe(false)
})
