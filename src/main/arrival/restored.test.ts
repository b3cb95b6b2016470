import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { emptyHome, type Home } from '../../../test/home.ts'
import { giveRestoredBack, placeRestored, planRestore, restoredFolder, tidyArrival } from './index.ts'

const OLD = {
  'workspace/duvevov.db': 'old',
  'workspace/logs/app.log': 'log',
  'config/keys/a.key': 'a',
  own: '',
}
const NEW = { 'workspace/duvevov.db': 'new', 'memory/vault/b.md': 'b' }
const RESTORED = { ...NEW, 'workspace/logs/app.log': 'log' }

const write = (folder: string, files: Readonly<Record<string, string>>) => {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), content)
  }
}

/** What a workspace that starts now finds. */
const contents = (root: string) =>
  Object.fromEntries(
    readdirSync(root, { recursive: true, withFileTypes: true })
      .filter(entry => entry.isFile())
      .map(entry => join(entry.parentPath, entry.name))
      .filter(path => !path.includes('.arrival'))
      .map(path => [path.slice(root.length + 1), readFileSync(path, 'utf8')]),
  )

/** A workspace with a backup that waits for the next start. */
function prepare(home: Home): string {
  const root = home.inside('DuvevOV')
  write(root, OLD)
  write(restoredFolder(root, 'restore-1'), NEW)
  planRestore(root, 'restore-1')
  return root
}

/** Ends the process before its change number `KILL_AT` of a file or folder. */
const KILL = `
  import fs from 'node:fs'
  import { syncBuiltinESMExports } from 'node:module'
  let changes = 0
  for (const name of ['mkdirSync', 'renameSync', 'rmSync', 'writeFileSync']) {
    const change = fs[name]
    fs[name] = (...args) => {
      if (++changes === Number(process.env.KILL_AT)) process.kill(process.pid, 'SIGKILL')
      return change(...args)
    }
  }
  syncBuiltinESMExports()`

async function isKilled(root: string, killAt: number): Promise<boolean> {
  const place = `import { placeRestored } from ${JSON.stringify(join(import.meta.dirname, 'restored.ts'))}
    placeRestored(${JSON.stringify(root)})`
  const preload = `data:text/javascript,${encodeURIComponent(KILL)}`
  const args = ['--import', preload, '--input-type=module', '--eval', place]
  const child = spawn(process.execPath, args, { env: { ...process.env, KILL_AT: `${killAt}` } })
  const [status, signal] = await once(child, 'exit')
  if (!signal) expect(status).toBe(0)
  return signal === 'SIGKILL'
}

/** More than either way has. */
const MOST_CHANGES = 16

test.each([
  { what: 'restored workspace takes its place', isFailing: false, expected: RESTORED },
  { what: 'former workspace comes back when the restored one fails', isFailing: true, expected: OLD },
])('a $what, wherever it is killed', async ({ isFailing, expected }) => {
  const kills = await Promise.all(
    Array.from({ length: MOST_CHANGES }, async (_, index) => {
      const home = emptyHome()
      const root = prepare(home)
      if (isFailing) {
        placeRestored(root)
        giveRestoredBack(root, 'It is damaged.')
      }
      const killed = await isKilled(root, index + 1)
      placeRestored(root)
      expect(contents(root), `killed at ${index + 1}`).toEqual(expected)
      home.remove()
      return killed
    }),
  )
  expect([kills[0], kills.at(-1)]).toEqual([true, false])
})

test('a backup that can’t take its place leaves the workspace as it was, and says why', async () => {
  const home = emptyHome()
  const root = prepare(home)
  rmSync(restoredFolder(root, 'restore-1'), { recursive: true })
  expect(placeRestored(root)).toMatch(/restore-1/)
  expect(contents(root)).toEqual(OLD)
  tidyArrival(root)
  await expect.poll(() => readdirSync(join(root, '.arrival'))).toEqual([])
  home.remove()
})
