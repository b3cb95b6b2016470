import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { dType, startDispatcher, stopDispatcher } from './dispatch.ts'

const folder = mkdtempSync(join(tmpdir(), 'duvevov-dispatch-'))
Object.assign(process, { resourcesPath: folder })
afterAll(() => {
  stopDispatcher()
  rmSync(folder, { recursive: true })
})

/** Notes each piece of text that it gets. */
const PROGRAM = `#!${process.execPath}
require('node:readline').createInterface({ input: process.stdin }).on('line', line => {
  const { id, text } = JSON.parse(line)
  require('node:fs').appendFileSync(${JSON.stringify(join(folder, 'typed'))}, JSON.stringify(text) + '\\n')
  process.stdout.write(JSON.stringify({ id, ok: true }) + '\\n')
})`

test('no line end of Windows comes in two pieces, each of which would press Return', async () => {
  writeFileSync(join(folder, 'tvk-dispatch'), PROGRAM, { mode: 0o755 })
  await startDispatcher()
  await dType(`${'x'.repeat(19)}\r\ny`)
  await dType('a\r\nb', undefined, 1)
  const pieces = readFileSync(join(folder, 'typed'), 'utf8').trim().split('\n')
  expect(pieces.map(piece => JSON.parse(piece))).toEqual([`${'x'.repeat(19)}\n`, 'y', 'a', '\n', 'b'])
})
