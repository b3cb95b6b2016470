/*
 * Shows that a restore and other work exclude each other. The steps share one process and build on
 * each other: a failed restore lets work go on, running work stops a restore, and a successful
 * restore blocks work until a restart.
 */
import '../../frame/storage/testing.ts'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { WORKSPACE_DIR } from '../../frame/storage/index.ts'
import { doWork } from '../../frame/work/index.ts'
import { createSafetyBackup } from '../backup/index.ts'
import { restoreBackup } from './restore.ts'

test('nothing begins while a backup is restored, as it would be in neither copy of the workspace', async () => {
  const archive = await createSafetyBackup('move', () => {})
  const write = () => doWork({ name: '“Write a letter” (Ada)' }, async () => 'written')
  // Progress is reported repeatedly, so the set reduces equal refusals to one.
  const refusals = new Set<string>()
  const meanwhile = () => void write().catch(({ message }) => refusals.add(message))
  await expect(restoreBackup(join(WORKSPACE_DIR, 'none.zip'), meanwhile)).rejects.toThrow()
  expect([...refusals]).toEqual([expect.stringContaining('The restore of a backup is under way')])
  expect(await write()).toBe('written')

  // Keeps the work open until `end` is called, so that the restore meets it halfway.
  const { promise: letter, resolve: end } = Promise.withResolvers<void>()
  const work = doWork({ name: '“Write a letter” (Ada)' }, () => letter)
  await expect(restoreBackup(archive, () => {})).rejects.toThrow('“Write a letter” (Ada)')
  end()
  await work
  expect(await restoreBackup(archive, meanwhile)).toMatchObject({ ok: true })
  // Has to come last, as nothing can begin in this process any more.
  await expect(write()).rejects.toThrow('Restart DuvevOV first')
})
