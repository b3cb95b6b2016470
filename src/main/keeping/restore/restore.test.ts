import '../../frame/storage/testing.ts'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { WORKSPACE_DIR } from '../../frame/storage/index.ts'
import { doWork } from '../../frame/work/index.ts'
import { createSafetyBackup } from '../backup/index.ts'
import { restoreBackup } from './restore.ts'

test('a workspace is not replaced while something is at work in it that began during the restore', async () => {
  const archive = await createSafetyBackup('move', () => {})
  const { promise: letter, resolve: end } = Promise.withResolvers<void>()
  let work: Promise<void> | undefined
  const restored = await restoreBackup(archive, () => {
    work ??= doWork({ name: '“Write a letter” (Ada)' }, () => letter)
  })
  expect(restored).toMatchObject({ ok: false, error: expect.stringContaining('“Write a letter” (Ada)') })
  expect(existsSync(join(WORKSPACE_DIR, '.arrival/restore.json'))).toBe(false)
  end()
  await work
  expect(await restoreBackup(archive, () => {})).toMatchObject({ ok: true })
})
