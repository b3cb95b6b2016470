/*
 * Starts the app in sound and in spoilt surroundings, and checks what it reports, asks and leaves
 * on the disk. `start` gives a running app whose windows can be used, while `runToEnd` waits until
 * the process is over and returns its status, output and notices. Stories often chain the two on
 * one home folder, so that a later start meets what an earlier one left. Questions without a
 * prepared answer end the start with status 1.
 */
import { mkdirSync, readFileSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect } from 'vitest'
import { runToEnd } from './app.ts'
import { copyApplication } from './copyApplication.ts'
import { story } from './story.ts'

/**
 * The order matters: the stories compare the whole list, and take the first check as the one that
 * names the workspace folder.
 */
const CHECKS = [
  'workspace-pointer',
  'vault-migrations',
  'provider-registry',
  'ipc-handlers',
  'cu-selfcheck',
  'renderer-forwarders',
]

story('starts in an empty home folder and reports what it checked', async ({ app }) => {
  const { page } = await app.window()
  // The window can be there before the checks are over, so the list is read only once they are
  // done.
  await page.waitForFunction(async () => (await window.tavik.boot.getState()).done)
  const { checks } = await page.evaluate(() => window.tavik.boot.getState())

  expect(checks.map(check => check.name)).toEqual(CHECKS)
  expect(checks.filter(check => !check.ok)).toEqual([])
  expect(checks[0]?.detail).toBe(app.home.inside('DuvevOV'))
  expect(app.home.log()).toContain('[Boot] complete in')
})

story('waits for the user when a check failed', async ({ start }) => {
  const app = await start({ moving: true, env: { TAVIK_BOOT_FAIL: 'ipc-handlers' } })
  const { page } = await app.window()
  const failed = page.locator('[data-boot-ok="false"]')
  await page.locator('[data-boot-summary]').waitFor()

  expect(await page.locator('[data-boot-line]').count()).toBe(CHECKS.length)
  expect(await failed.getAttribute('data-boot-line')).toBe('ipc-handlers')
  expect(await failed.textContent()).toContain('FORCED FAILURE for verification (real result: ok')
  // That something stays can't be waited for, so the story lets time pass without any input and
  // looks again.
  await sleep(1500)
  expect(await failed.isVisible()).toBe(true)

  await page.locator('[data-boot-cascade]').click()
  await page.locator('[data-boot-cascade]').waitFor({ state: 'detached' })
})

story('a second start brings the first window back and ends', async ({ app }) => {
  const { page } = await app.window()
  await page.evaluate(() => window.tavik.window.minimize())
  // Looks the window up anew on each call, which lets the poll below see it change.
  const mainWindow = async () => (await app.person.look()).find(({ title }) => title === 'DuvevOV')
  expect(await mainWindow()).toMatchObject({ isMinimized: true })

  const second = await runToEnd({ home: app.home })

  expect(second.status).toBe(0)
  expect(second.output).toContain('Another instance is already running')
  await expect.poll(mainWindow).toMatchObject({ isMinimized: false, isFocused: true })
})

story('a second start opens the main window again after it was closed', async ({ start }) => {
  const app = await start({ platform: 'darwin' })
  const { page } = await app.window()
  await page.waitForFunction(async () => (await window.tavik.boot.getState()).done)
  // The wait for the event begins before the call, or a quick close could be missed. `void` keeps
  // the page from waiting for a reply that it may not live to receive.
  await Promise.all([page.waitForEvent('close'), page.evaluate(() => void window.tavik.window.close())])

  await runToEnd({ home: app.home, platform: 'darwin' })

  const again = await app.window()
  // A reply to the ping shows that the new window is connected to the main process, not merely
  // visible.
  expect(await again.page.evaluate(() => window.tavik.system.ping())).toMatchObject({ ok: true })
})

story('leaves no code in the temporary folder, where others could put their own', async ({ home }) => {
  // Node puts its compile cache into the temporary folder by default. With that folder set to the
  // home folder, the listing would show it.
  await runToEnd({ home, killAfter: 1000, env: { TMPDIR: home.path } })
  expect(home.listing()).not.toContain('node-compile-cache')
})

story('starts whole after being killed at any moment', async ({ home, start }) => {
  mkdirSync(home.inside('DuvevOV'))
  // All five runs use the same folder, so each has to cope with what the one before left half
  // done.
  for (const killAfter of [60, 150, 300, 600, 1200]) await runToEnd({ home, killAfter })

  const { page } = await (await start({ home })).window()
  await page.waitForFunction(async () => (await window.tavik.boot.getState()).done)
  const { checks } = await page.evaluate(() => window.tavik.boot.getState())

  expect(checks.filter(check => !check.ok)).toEqual([])
  expect(home.query('PRAGMA integrity_check')).toEqual([{ integrity_check: 'ok' }])
})

story(
  'says why it cannot start on a damaged database, and begins anew where that is wanted',
  async ({ home, start }) => {
    home.write('DuvevOV/workspace/duvevov.db', 'This is no database. '.repeat(1000))
    home.write('DuvevOV/workspace/artifacts/report.md', 'Done')

    const { status, notices } = await runToEnd({ home })

    expect(status).toBe(1)
    expect(notices).toMatchObject([
      {
        kind: 'dialog.showMessageBox',
        details: { buttons: ['Choose a backup', 'Begin with an empty one', 'Quit'] },
      },
    ])
    expect(home.log()).toMatch(/\[Boot\] FAIL MOUNTING VAULT \+ MIGRATIONS/)
    expect(home.log()).toContain('[CRASH] unhandledRejection: ')

    // The response is the position of the button, counted from zero: 1 is “Begin with an empty
    // one”.
    const beginAnew = ['dialog.showMessageBox', { response: 1 }] as const
    await runToEnd({ home, answers: [beginAnew] })
    await (await start({ home })).window()
    // The damaged file is kept under another name, so beginning anew destroys nothing.
    const [kept = ''] = home.listing('DuvevOV/workspace').filter(name => name.includes('.damaged-'))
    expect(readFileSync(home.inside(`DuvevOV/workspace/${kept}`), 'utf8')).toContain('This is no database.')
  },
)

story('a missing workspace is asked for, and no other takes its place by itself', async ({ home, start }) => {
  const root = home.inside('drive/Work')
  home.write('.duvevov-workspace', root)
  const question = 'dialog.showMessageBox'
  const [tryAgain, otherwise] = [{ response: 0 }, { response: 1 }]

  // Without an answer the app has to end, and must not quietly create the default folder instead.
  const unanswered = await runToEnd({ home })
  expect(unanswered).toMatchObject({ status: 1, output: expect.stringContaining(root) })
  expect(home.listing()).not.toContain('DuvevOV')

  const connected = Promise.withResolvers()
  // The first answer comes while the folder is still missing, so the app has to ask again. The
  // second is held back until the folder exists. The third would choose another workspace and must
  // stay unused, which the missing `DuvevOV` proves below.
  const answers = [tryAgain, connected.promise, otherwise].map(answer => [question, answer] as const)
  const app = await start({ home, answers })
  mkdirSync(root, { recursive: true })
  connected.resolve(tryAgain)
  await app.window()
  await app.quit()
  expect(home.listing()).not.toContain('DuvevOV')
  // All data is in this one file, so a copy of it is a complete backup.
  expect(home.listing('drive/Work/workspace').filter(name => name.includes('.db'))).toEqual(['duvevov.db'])

  renameSync(home.inside('drive'), home.inside('elsewhere'))
  const { page } = await (await start({ home, answers: [[question, otherwise]] })).window()
  const { checks } = await page.evaluate(() => window.tavik.boot.getState())
  // The user agreed to go on elsewhere, but the first check still fails, as the database in use
  // isn't in the folder that was asked for.
  expect(checks[0]).toMatchObject({ ok: false, detail: `${root} (db bound to ${home.inside('DuvevOV')}!)` })
})

story(
  'a drive that goes while its workspace is open is asked for at the next start',
  async ({ home, start }) => {
    const [root, away] = [home.inside('DuvevOV'), home.inside('away')]
    const app = await start({ home })
    const main = await app.window()
    await main.page.evaluate(() => window.tavik.governance.computerUse.setEnabled(true))
    renameSync(root, away)
    // An empty folder takes the place of the workspace, like a mount point whose drive is gone.
    mkdirSync(root)
    await main.show('memory')
    // The capture may fail here. What matters is that neither it nor the memory view creates a new
    // workspace in the empty folder.
    await main.page.evaluate(() => window.tavik.control.captureDesktop().catch(() => {}))
    await app.quit()

    expect(home.listing('DuvevOV')).not.toContain('workspace')
    // The folder itself can be missing, too.
    for (const prepare of [() => {}, () => rmSync(root, { recursive: true })]) {
      // The first pass meets the empty folder, and the second removes it. Both must lead to the
      // same message.
      prepare()
      const { status, notices } = await runToEnd({ home })
      expect(status).toBe(1)
      expect(JSON.stringify(notices)).toContain(`Your workspace isn’t in its folder: ${root}`)
    }
  },
)

story(
  'a program in the workspace’s own folder says how to part them, and touches nothing',
  async ({ home, start }) => {
    const { main } = copyApplication(home)
    // This gives a folder two names, as on a disk that ignores capitals.
    symlinkSync(home.inside('app'), home.inside('DuvevOV'))
    // The packages are shared with the tests, which keep a cache there.
    const own = () => home.listing('app').filter(name => !name.startsWith('node_modules/'))
    // Returns the notices of a start that must fail, after checking that it neither added nor
    // removed files of the program.
    const refuse = async () => {
      const before = own()
      const { status, notices } = await runToEnd({ home, main })
      expect(status).toBe(1)
      expect(own()).toEqual(before)
      return JSON.stringify(notices)
    }
    const apart = home.inside('DuvevOV-program')
    expect(await refuse()).toContain(`Rename that folder to ${apart}.`)
    // Now the program's folder holds user data too, so the advice must also name what to move.
    home.write('app/workspace/duvevov.db', '')
    mkdirSync(home.inside('app/memory'))
    expect(await refuse()).toContain('from the first into the second: workspace, memory.')

    // This removes only the link, not the program behind it. The next steps then follow the advice
    // from the messages, after which the app has to start.
    rmSync(home.inside('DuvevOV'))
    renameSync(home.inside('app'), apart)
    mkdirSync(home.inside('DuvevOV'))
    for (const name of ['workspace', 'memory']) renameSync(`${apart}/${name}`, home.inside(`DuvevOV/${name}`))
    const { page } = await (await start({ home, main: `${apart}/out/main/index.js` })).window()
    expect(await page.evaluate(() => window.tavik.system.ping())).toMatchObject({ ok: true })
  },
)

// The page must see the platform that was asked for, whichever system runs the tests.
for (const platform of ['darwin', 'win32'] as const) {
  story(`starts as if on ${platform}`, async ({ start }) => {
    const { page } = await (await start({ platform })).window()
    expect(await page.evaluate(() => window.tavik.platform)).toBe(platform)
  })
}
