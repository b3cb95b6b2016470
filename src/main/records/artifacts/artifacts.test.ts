/*
 * Checks with real files that moving an artifact aside overwrites nothing, and that paths which
 * don't name a file in the artifacts folder change nothing. The testing import stands first
 * because the folder paths are computed as soon as the other modules load.
 */
import '../../frame/storage/testing.ts'

import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { expect, test } from 'vitest'
import { WORKSPACE_DIR, WORKSPACE_PATH } from '../../frame/storage/index.ts'
import { ARTIFACTS_DIR, DELETED_ARTIFACTS_DIR, moveArtifactToDeleted } from './index.ts'

function write(path: string, content = ''): string {
  mkdirSync(join(path, '..'), { recursive: true })
  writeFileSync(path, content)
  return path
}

test('artifacts of one name are all kept aside, each with its sidecar', () => {
  for (const project of ['p1', 'p2', 'p3']) {
    const image = write(join(ARTIFACTS_DIR, 'personal', project, 'cat.png'), project)
    write(`${image}.json`, project)
    // Each move comes before the next write, so the second cat.png finds its name taken and
    // becomes cat-1.png, with cat-1.png.json beside it.
    moveArtifactToDeleted(image)
  }
  const kept = ['cat.png', 'cat-1.png', 'cat-2.png'].map(name => [
    readFileSync(join(DELETED_ARTIFACTS_DIR, name), 'utf8'),
    readFileSync(join(DELETED_ARTIFACTS_DIR, `${name}.json`), 'utf8'),
  ])
  expect(kept).toEqual([
    ['p1', 'p1'],
    ['p2', 'p2'],
    ['p3', 'p3'],
  ])
})

test('nothing but a file in the artifacts folder is ever moved', () => {
  const key = write(join(WORKSPACE_DIR, 'config/keys/k.enc'))
  write(join(WORKSPACE_PATH, 'artifacts-old/a.md'))
  write(join(ARTIFACTS_DIR, 'clients/c/p/a.md'))
  symlinkSync(join(WORKSPACE_DIR, 'config/keys'), join(ARTIFACTS_DIR, 'link'), 'junction')
  const files = () => readdirSync(WORKSPACE_DIR, { recursive: true })
  // Listed after the setup, link included, so that anything moved later shows up as a difference.
  const before = files()
  for (const path of [
    '',
    key,
    `${ARTIFACTS_DIR}/../../config/keys/k.enc`,
    relative(process.cwd(), key),
    join(ARTIFACTS_DIR, 'link/k.enc'),
    join(WORKSPACE_PATH, 'artifacts-old/a.md'),
    join(ARTIFACTS_DIR, 'clients'),
    ARTIFACTS_DIR,
    join(ARTIFACTS_DIR, 'missing.md'),
    join(ARTIFACTS_DIR, 'clients/c/p/a.md\0'),
  ]) {
    // A throw would fail the test as well, so the path with a null byte has to be turned away
    // before the file system is asked.
    moveArtifactToDeleted(path)
    expect(files(), path).toEqual(before)
  }
})
