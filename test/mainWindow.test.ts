import { cpSync, rmSync } from 'node:fs'
import { expect } from 'vitest'
import { runToEnd } from './app.ts'
import { hire } from './hire.ts'
import { signIn } from './signIn.ts'
import { story } from './story.ts'
import type { AppWindow } from './window.ts'
import { draw } from './workflow.ts'

story('the title bar resizes and closes the window, and with it the application', async ({ start }) => {
  const app = await start()
  const main = await app.window()
  const isMaximized = () => main.page.evaluate(() => window.tavik.window.isMaximized())

  await main.click('titlebar.maximizeToggle')
  await expect.poll(isMaximized).toBe(true)
  await main.invoke('titlebar.maximizeToggle')
  await expect.poll(isMaximized).toBe(false)

  await main.click('titlebar.close')
  expect(await app.ended).toBe(0)
})

story('the text keeps the size that its keys gave it', async ({ home, start }) => {
  const app = await start({ home })
  const { page } = await app.window()
  const width = () => page.evaluate(() => window.innerWidth)
  const usual = await width()
  for (let press = 0; press < 9; press++) await page.keyboard.press('Control+=')
  await expect.poll(width).toBeCloseTo(usual / 2, -1)
  const larger = await width()
  await app.quit()

  const again = await start({ home })
  const { page: next } = await again.window()
  await expect.poll(() => next.evaluate(() => window.innerWidth)).toBe(larger)
  await next.keyboard.press('Control+0')
  await expect.poll(() => next.evaluate(() => window.innerWidth)).toBe(usual)
})

story('with the largest text in the smallest window, everything still has room', async ({ start }) => {
  const main = await (await start({ signedOut: true })).window()
  const { page } = main
  await page.setViewportSize({ width: 480, height: 300 })
  await main.click('authRing.register-operator')
  expect((await page.getByRole('alert').boundingBox())?.y).toBeLessThan(270)
  await signIn(main)
  await hire(main, { Otto: 'supervised' })
  await signIn(main)
  // A page that was loaded anew can have its window's size again, and the driver sends the same size only once.
  await page.setViewportSize({ width: 480, height: 301 })
  const steps = [1, 2, 3].map(at => ({ name: `Step ${at}`, agent: 'Otto' }))
  await draw(main, 'Letters', steps, 'Step 1 > Step 2', 'Step 2 > Step 3')
  await main.show('workflows')
  await page.getByText('Letters').click()
  await main.click('workflows.close-panel')
  await page.locator('.react-flow__node', { hasText: 'Step 2' }).click()
  await page.evaluate(async () => {
    const task = { workspaceId: 'ws-default', agentId: '', agentName: 'Ada', agentColor: '' } as const
    for (let at = 0; at < 20; at++) await window.tavik.tasks.create({ ...task, text: `Write letter ${at}` })
  })
  await main.show('events')
  await main.show('telemetry')
  const list = page.getByRole('list', { name: 'Tasks' })
  await page.getByText('Write letter 19').waitFor()
  await page.getByText('Write letter 19').scrollIntoViewIfNeeded()
  expect((await list.boundingBox())?.height).toBeGreaterThan(150)
  await main.click('app.openSettings')
  await main.click('settings.close')
})

story('a page that crashes comes back', async ({ start }) => {
  const app = await start()
  const { page } = await app.window()
  const session = await page.context().newCDPSession(page)
  const loads = () => app.home.log().split('[Boot] cascade').length - 1
  await expect.poll(loads).toBe(1)

  session.send('Page.crash').catch(() => {})

  await expect.poll(loads).toBe(2)
  expect(app.home.log()).toContain('[MainWindow] render-process-gone: reason=crashed')
})

story('an application without its page says so and ends', async ({ home }) => {
  cpSync('out', home.inside('app/out'), { recursive: true })
  cpSync('package.json', home.inside('app/package.json'))
  rmSync(home.inside('app/out/renderer/index.html'))

  const { status, notices } = await runToEnd({ home, main: home.inside('app/out/main/index.js') })

  expect(status).toBe(1)
  expect(notices.map(notice => notice.kind)).toEqual(['dialog.showErrorBox'])
})

story('every view shows, and everything to press or fill in is a registered control', async ({ app }) => {
  const main = await app.window()
  await main.waitForControl('app.openSettings')
  const views = (await main.controls())
    .map(control => control.id)
    .filter(id => id.startsWith('app.play-click-3.'))
  expect(views).toHaveLength(8)

  for (const id of [...views, 'app.toggle-show-user-menu', 'app.openSettings']) {
    await main.click(id)
    expect(await strangers(main), `after ${id}`).toEqual([])
  }
})

/** Elements that can be used but have no control id, so that neither the chief nor a test could name them. */
const strangers = ({ page }: AppWindow) =>
  page.evaluate(() => {
    const controls = window.__tvkControls
    const elements = controls.list().map(({ id }) => controls.get(id)?.getEl())
    return [...document.querySelectorAll('button, input, select, textarea, [role="button"]')]
      .filter(each => !each.matches(':disabled, [data-tvk-exempt] *'))
      .filter(each => !elements.some(element => element?.contains(each)))
      .map(each => each.outerHTML)
  })

story('a page stays where it is, and only web and mail addresses reach the system', async ({ app }) => {
  const { page } = await app.window()
  const home = page.url()
  const addresses = [
    'https://example.com/a',
    'mailto:a@example.com',
    'file:///etc/passwd',
    'tavik-file://etc/passwd',
  ]

  for (const address of addresses) await page.evaluate(url => void window.open(url), address)
  await page.evaluate(() => void window.location.assign('https://example.com/b'))

  const opened = () => app.person.notices.filter(notice => notice.kind === 'shell.openExternal')
  await expect.poll(opened).toHaveLength(2)
  expect(JSON.stringify(opened())).toMatch(/example\.com\/a.*mailto:a@example/)
  expect(await page.evaluate(() => window.tavik.system.ping())).toMatchObject({ ok: true })
  expect(page.url()).toBe(home)
})
