/*
 * Checks how the operator gets past the lock: by password, by Touch ID or by Windows Hello. Each
 * story starts the app on a home folder and watches which controls appear, those of the lock or
 * those of the main interface. The first story starts twice on one folder, because the second
 * start has to find the account that the first one registered.
 */
import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { expect } from 'vitest'
import { OPERATOR, signIn } from './signIn.ts'
import { story } from './story.ts'
import type { AppWindow } from './window.ts'

story('the operator registers once and is asked for the password ever after', async ({ home, start }) => {
  const app = await start({ home, signedOut: true })
  const first = await app.window()
  await first.waitForControl('authRing.register-operator')
  expect((await first.controls()).filter(({ id }) => id.startsWith('app.'))).toEqual([])
  await signIn(first)
  await app.kill()

  const main = await (await start({ home, signedOut: true })).window()
  await main.type('authRing.operator', OPERATOR.username)
  await main.type('authRing.password', 'not this one')
  await main.page.keyboard.press('Enter')
  await main.page.getByText('AUTHENTICATION FAILED').waitFor()
  // Nothing is clicked before typing, so a failed attempt has to leave the focus in the password
  // field and the wrong text out of the way.
  await main.page.keyboard.type(OPERATOR.password)
  await main.page.keyboard.press('Enter')
  expect(await main.read('app.toggle-show-user-menu')).toMatchObject({ text: 'R' })

  // Latin-1 turns each byte into one character, so binary files can be searched too. Fresh rows
  // may still be in the write-ahead log, hence `db-wal`.
  const files = home.listing('DuvevOV').filter(path => /\.(db|db-wal|log)$/.test(path))
  for (const path of files)
    expect(readFileSync(home.inside(`DuvevOV/${path}`), 'latin1'), path).not.toContain(OPERATOR.password)
})

story('Touch ID lets the operator in, or leaves them the password', async ({ home, start }) => {
  const app = await start({ home, platform: 'darwin' })
  const main = await app.window()
  await switchBiometricsOn(main)

  app.person.answer('systemPreferences.promptTouchID', { error: 'Canceled by user.' })
  await main.page.reload()
  await main.waitForControl('authRing.authenticate')

  app.person.answer('systemPreferences.promptTouchID', {})
  await main.page.reload()
  await main.waitForControl('app.openSettings')
  const prompts = app.person.notices.filter(notice => notice.kind === 'systemPreferences.promptTouchID')
  // Two reloads make two prompts, one refused and one accepted. A third would mean that the app
  // asked again by itself after the refusal.
  expect(prompts.map(prompt => prompt.details)).toEqual(
    Array(2).fill({ reason: 'unlock DuvevOV operator access' }),
  )
})

// Windows starts no script under the name of a program.
story.skipIf(process.platform === 'win32')(
  'Windows Hello lets the operator in by its companion program',
  async ({ home, start }) => {
    const program = '#!/bin/sh\nif [ "$1" = check ]; then echo available; else echo verified; fi'
    // The copy has a `resources` folder of its own, so the companion program can be missing at
    // first and appear while the app runs.
    cpSync('out', home.inside('app/out'), { recursive: true })
    cpSync('package.json', home.inside('app/package.json'))
    mkdirSync(home.inside('app/resources'))

    const main = await (
      await start({ home, platform: 'win32', main: home.inside('app/out/main/index.js') })
    ).window()
    await signIn(main)
    await main.click('app.openSettings')
    await main.click('settings.security')
    await main.page.getByText('tvk-hello.exe is missing').waitFor()

    writeFileSync(home.inside('app/resources/tvk-hello.exe'), program, { mode: 0o755 })
    await switchBiometricsOn(main)
    await main.page.reload()
    await main.page.getByText('ACCESS GRANTED').waitFor()
    await main.waitForControl('app.openSettings')
  },
)

/**
 * Goes through the page's API instead of the settings. It needs a signed-in user, and changes
 * nothing without one.
 */
const switchBiometricsOn = ({ page }: AppWindow) =>
  page.evaluate(async () => {
    const { auth } = window.tavik
    const user = await auth.getUser()
    if (user) await auth.setBiometricUnlockEnabled({ userId: user.id, enabled: true })
  })
