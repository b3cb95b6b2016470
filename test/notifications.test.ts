import { expect } from 'vitest'
import { story } from './story.ts'

story('a notification counts on the badge and leads its user back to what it is about', async ({ app }) => {
  const { page } = await app.window()
  await page.evaluate(() => window.tavik.window.minimize())
  const counts = await page.evaluate(async () => {
    const { sendNotification, setBadgeCount } = window.tavik.app
    await setBadgeCount(-3)
    const first = await sendNotification({ title: 'Done', body: 'The report is ready' })
    const second = await sendNotification({ title: 'Waiting', body: 'Approve a step', runId: 'run-1' })
    return [first.badgeCount, second.badgeCount]
  })
  expect(counts).toEqual([1, 2])
  expect(app.person.notices).toContainEqual({
    kind: 'notification.show',
    details: { title: 'Waiting', body: 'Approve a step', silent: false },
  })

  const clicked = page.evaluate(() => new Promise(resolve => void window.tavik.app.onNotifClicked(resolve)))
  await page.evaluate(() => window.tavik.system.ping())
  app.person.act('notification.click')
  expect(await clicked).toMatchObject({ runId: 'run-1' })
  expect((await app.person.look())[0]).toMatchObject({ isMinimized: false })
})

story('what the system can’t show stands in the window until it is read', async ({ app }) => {
  const main = await app.window()
  const send = (title: string) =>
    main.page.evaluate(name => window.tavik.app.sendNotification({ title: name, body: 'Approve it' }), title)
  for (const title of ['A step waits', 'Another one waits']) {
    await send(title)
    app.person.act('notification.fail')
    await main.page.getByText(title).waitFor()
  }
  await main.click('app.notice.dismiss')
  await main.page.getByText('Another one waits').waitFor({ state: 'detached' })
  await main.page.getByText('A step waits').waitFor()
  await main.click('app.notice.dismiss')
  await main.page.getByText('A step waits').waitFor({ state: 'detached' })
})
