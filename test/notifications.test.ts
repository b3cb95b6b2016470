/*
 * Checks how the user learns that something waits: by the number on the icon, by a notification of
 * the system, or by a notice in the window when the system fails. The stories cause these through
 * `window.tavik` in the page. They read what reached the system from `app.person`, and play the
 * system's part with `app.person.act`.
 */
import { expect } from 'vitest'
import { button, meetKaelo } from './chief.ts'
import { hire } from './hire.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import { draw, run } from './workflow.ts'

const { addresses } = await startVendors()
const story = storyWith(() => ({ addresses }))

story('the icon has the number of steps that wait, wherever they are answered', async ({ app }) => {
  const first = await app.window()
  await meetKaelo(first)
  await first.page.evaluate(() => window.tavik.prefs.set('workflowNotificationsEnabled', '1'))
  await hire(first, { Mira: 'supervised' })
  const main = await app.window()
  // The newest number counts, since earlier ones stay in the record. It is undefined until a first
  // one is set, which is why the callers poll.
  const badge = () => app.person.notices.findLast(({ kind }) => kind === 'app.setBadgeCount')?.details
  await run(main, await draw(main, 'Letter', [{ name: 'Write it', agent: 'Mira' }]))
  await expect.poll(badge).toEqual({ count: 1 })
  await main.show('approvals')
  await button(main, 'approvals.approve').click()
  await expect.poll(badge).toEqual({ count: 0 })
})

story('a notification leads its user back to what it is about', async ({ app }) => {
  const { page } = await app.window()
  await page.evaluate(() => window.tavik.window.minimize())
  await page.evaluate(async () => {
    const { sendNotification } = window.tavik.app
    await sendNotification({ title: 'Done', body: 'The report is ready' })
    // Of the two, this one has a `runId`, so the event after the click shows which notification it
    // came from.
    await sendNotification({ title: 'Waiting', body: 'Approve a step', runId: 'run-1' })
  })
  // The run isn't among the details that the system gets. It comes back with the click.
  expect(app.person.notices).toContainEqual({
    kind: 'notification.show',
    details: { title: 'Waiting', body: 'Approve a step', silent: false },
  })

  // Not awaited yet, as it is settled by the click further down.
  const clicked = page.evaluate(() => new Promise(resolve => void window.tavik.app.onNotifClicked(resolve)))
  // This round trip begins after the listener's evaluation, so the listener is in place before the
  // click.
  await page.evaluate(() => window.tavik.system.ping())
  app.person.act('notification.click')
  expect(await clicked).toMatchObject({ runId: 'run-1' })
  const main = (await app.person.look()).find(({ title }) => title === 'DuvevOV')
  expect(main).toMatchObject({ isMinimized: false })
})

story('a notification that was missed opens DuvevOV when it is clicked later', async ({ start }) => {
  const app = await start({ platform: 'win32' })
  const { page } = await app.window()
  await page.evaluate(async () => {
    await window.tavik.app.sendNotification({ title: 'Waiting', body: 'Approve a step' })
    await window.tavik.window.minimize()
  })
  // The order matters: the user is away, the notification goes unanswered, and the click comes
  // after that.
  app.person.act('app.leave')
  app.person.act('notification.timeOut')
  app.person.act('notification.click')
  const isSeen = async () =>
    (await app.person.look()).some(({ title, isSeen }) => title === 'DuvevOV' && isSeen)
  await expect.poll(isSeen).toBe(true)
})

story('what the system can’t show stands in the window until it is read', async ({ app }) => {
  const main = await app.window()
  const send = (title: string) =>
    main.page.evaluate(name => window.tavik.app.sendNotification({ title: name, body: 'Approve it' }), title)
  // Waiting for each notice before the next is sent fixes their order, on which the dismissals
  // below depend.
  for (const title of ['A letter waits', 'Another one waits']) {
    await send(title)
    app.person.act('notification.fail')
    await main.page.getByText(title).waitFor()
  }
  // The newest goes first: “Another one waits” disappears while “A letter waits” stays for the
  // second click.
  await main.click('app.notice.dismiss')
  await main.page.getByText('Another one waits').waitFor({ state: 'detached' })
  await main.page.getByText('A letter waits').waitFor()
  await main.click('app.notice.dismiss')
  await main.page.getByText('A letter waits').waitFor({ state: 'detached' })
})
