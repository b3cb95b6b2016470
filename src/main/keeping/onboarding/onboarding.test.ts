/*
 * Plays several starts of the application in one test process, each finding what the last one left
 * in the home folder. It follows the wizard from a fresh machine through resuming, completing and
 * resetting, and then tries a workspace that already has agents.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { enterEmptyHome, startStorage } from '../../frame/storage/testingHome.ts'

/** A new start of the application, in whatever lies in the home folder. */
async function start() {
  const { db, initWorkspace, runMigrations } = await startStorage()
  runMigrations()
  initWorkspace()
  // These modules are imported here and not at the top, because `FRESH_INSTALL_AT_BOOT` is worked
  // out as its file loads and has to see the home folder of this start.
  const { ensureCurrentRegistered } = await import('../workspaces/index.ts')
  const { registerOnboardingIpc } = await import('./index.ts')
  const { request } = await import('../../../../test/request.ts')
  // Registering writes the registry, so it has to follow the import of the wizard's code. The
  // other way round, a fresh machine would look like a used one.
  ensureCurrentRegistered()
  registerOnboardingIpc()
  return { db, request }
}

test('the wizard runs on a fresh machine, resumes, and is over once completed', async () => {
  enterEmptyHome()
  const { request } = await start()
  expect(await request('onboarding:getState')).toMatchObject({
    firstRun: true,
    freshInstall: true,
    reason: 'fresh-install (no pointer, no registry at boot)',
    progress: null,
  })
  const steps = { activeNode: 'voice', completedNodes: ['core'] }
  const saved = await request('onboarding:saveProgress', steps)
  expect(saved).toMatchObject({ ...steps, workspaceRoot: join(homedir(), 'DuvevOV') })
  // Steps of the wrong type are rejected before anything is written: the next start still finds
  // `saved`.
  await expect(request('onboarding:saveProgress', { ...steps, activeNode: {} } as never)).rejects.toThrow()

  const again = await start()
  expect(await again.request('onboarding:getState')).toMatchObject({
    firstRun: true,
    freshInstall: false,
    reason: 'empty workspace (0 agents, no completion flag)',
    progress: saved,
  })
  expect(await again.request('onboarding:complete')).toBe(true)
  // Completing twice does no harm, though the progress file is already gone the second time.
  expect(await again.request('onboarding:complete')).toBe(true)
  const over = { firstRun: false, reason: null, completed: true, progress: null }
  expect(await again.request('onboarding:getState')).toMatchObject(over)
  // The file itself is looked for, since `progress: null` would also be the answer for a damaged
  // one.
  expect(readdirSync(homedir())).not.toContain('.duvevov-onboarding.json')

  await again.request('onboarding:reset')
  expect(await again.request('onboarding:getState')).toMatchObject({
    firstRun: true,
    completed: false,
    progress: { activeNode: 'core', completedNodes: [] },
  })
})

test('a workspace with agents needs no wizard, and damaged progress is none', async () => {
  // A registry without workspaces is enough for the start not to count as fresh, so the agent
  // below decides.
  writeFileSync(join(enterEmptyHome(), '.duvevov-workspaces.json'), '{"workspaces": []}')
  writeFileSync(join(homedir(), '.duvevov-onboarding.json'), '{"activeNode"')
  const { db, request } = await start()
  db.exec("INSERT INTO agents (id, workspace_id, name) VALUES ('a', 'ws-default', 'Ada')")
  expect(await request('onboarding:getState')).toMatchObject({
    firstRun: false,
    reason: null,
    progress: null,
  })
})
