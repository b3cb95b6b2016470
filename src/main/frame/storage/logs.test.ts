import './testing.ts'

import { existsSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import {
  appLogPath,
  DB_PATH,
  installMainConsoleTee,
  LOGS_DIR,
  listSessionLogs,
  logToDisk,
  printAndLog,
  readSessionLog,
  sessionLog,
} from './index.ts'

const TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z /gm
const linesOf = (path: string) => readFileSync(path, 'utf8').replace(TIME, '')

test('the log is put aside at 5 MiB, and three of the old ones are kept', () => {
  const log = appLogPath()
  for (const n of [1, 2, 3]) writeFileSync(`${log}.${n}`, `old ${n}`)
  writeFileSync(log, Buffer.alloc(5_242_879))
  logToDisk('x')
  expect(readFileSync(`${log}.1`, 'utf8')).toBe('old 1')

  writeFileSync(log, Buffer.alloc(5_242_880))
  logToDisk('first of the new file')
  expect(linesOf(log)).toBe('first of the new file\n')
  expect([2, 3].map(n => readFileSync(`${log}.${n}`, 'utf8'))).toEqual(['old 1', 'old 2'])
  expect(existsSync(`${log}.4`)).toBe(false)
})

test('the console is copied as text, and goes on when the log cannot be written', () => {
  const printed = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const log = join(LOGS_DIR, 'console.log')
  let path = log
  installMainConsoleTee(() => path)
  installMainConsoleTee(() => path)
  const loop: { self?: unknown } = {}
  loop.self = loop
  console.warn('count', 3, { a: 1 }, undefined, loop)
  path = join(LOGS_DIR, 'missing', 'console.log')
  console.warn('lost')
  expect(linesOf(log)).toBe('[warn] count 3 {"a":1} undefined [object Object]\n')
  expect(printed).toHaveBeenCalledTimes(2)

  path = appLogPath()
  writeFileSync(path, '')
  printAndLog('warn', 'once')
  console.warn('after')
  expect(linesOf(path)).toBe('once\n[warn] after\n')
  expect(printed).toHaveBeenCalledWith('once')
})

test('a session log holds one event a line and is read back', () => {
  sessionLog('APP_STARTED')
  sessionLog('TASK_FAILED', { agent: 'Ada', error: 'line one\nline two' })
  writeFileSync(join(LOGS_DIR, 'session-2020-01-31.log'), 'old')
  const [today, old] = listSessionLogs()
  expect(old).toMatchObject({ date: '2020-01-31', sizeBytes: 3 })
  expect(readSessionLog(today?.filePath ?? '')).toMatch(
    /^\[[^\]]+\] APP_STARTED\n\[[^\]]+\] TASK_FAILED \| agent=Ada error=line one line two\n$/,
  )
})

test('nothing outside the logs folder is read', () => {
  const link = join(LOGS_DIR, 'session-2020-02-01.log')
  symlinkSync(DB_PATH, link)
  for (const path of [DB_PATH, `${LOGS_DIR}/../duvevov.db`, link, LOGS_DIR, '', null as unknown as string]) {
    expect(() => readSessionLog(path)).toThrow('Log file not found')
  }
})
