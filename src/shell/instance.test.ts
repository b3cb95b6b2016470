/*
 * Checks the lock on a folder and the reports of second starts, both on a real temporary folder.
 * The first test starts a child process as the holder, because holdFolder simply answers true when
 * its own process already has the folder.
 */
import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { holdFolder, reportSecondStart, type SecondStart, watchSecondStarts } from './instance.ts'

const folder = mkdtempSync(join(tmpdir(), 'instance-'))
afterAll(() => rmSync(folder, { recursive: true }))

test('one process holds a folder until it ends, even by a kill', async () => {
  const module = JSON.stringify(join(import.meta.dirname, 'instance.ts'))
  const code = `import(${module}).then(m => { console.log(m.holdFolder(process.argv[1])); setInterval(() => {}, 1e6) })`
  const holder = spawn(process.execPath, ['-e', code, folder])
  const answer = await new Promise(resolve =>
    holder.stdout.once('data', data => resolve(String(data).trim())),
  )
  expect(answer).toBe('true')
  expect(holdFolder(folder)).toBe(false)
  const ended = new Promise(resolve => holder.once('exit', resolve))
  // SIGKILL lets the child run no cleanup, so the lock can only be gone because the system
  // released it.
  holder.kill('SIGKILL')
  await ended
  expect(holdFolder(folder)).toBe(true)
})

test('the holder hears of every other start', async () => {
  const seen: SecondStart[] = []
  watchSecondStarts(folder, start => seen.push(start))
  const starts = ['a', 'b'].map(name => ({ argv: [name], workingDirectory: '/', additionalData: { name } }))
  for (const start of starts) reportSecondStart(folder, start)
  await expect.poll(() => seen.length).toBe(2)
  // Reports are read in the order of their random file names, so "b" may arrive before "a".
  expect(seen).toEqual(expect.arrayContaining(starts))
})
