/*
 * Checks that questions and the main window reach a user who has gone to another application.
 * `hireWriter` prepares an agent whose tool call is held back by a promise, so a story can first
 * leave the application and then let the question come. `app.person` plays the user and the
 * desktop: `act` does something, and `look` tells which windows are seen or focused.
 */
import { afterAll, expect } from 'vitest'
import type { App } from './app.ts'
import { connectMail } from './mailServer.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import { draw, run } from './workflow.ts'

// What the user sees of DuvevOV while they work in another application.

const vendors = await startVendors()
afterAll(vendors.stop)
const { addresses, openai } = vendors
const story = storyWith(() => ({ addresses }))

const SYSTEMS = ['darwin', 'win32'] as const

/** Lets an agent send mails. The answer is a function that has it ask about one, once `until` is settled. */
async function hireWriter(app: App) {
  const { main, server, inMail } = await connectMail(app, 'autonomous', [
    { name: 'send_mail', readOnly: false },
  ])
  const workflow = await draw(main, 'Bills', [{ name: 'Answer Bob', ...inMail('send_mail') }])
  const write = async (until: Promise<void>) => {
    // A request that offers tools is answered with a call of the first one, but not before `until`
    // settles. A request without tools gets “Done”, which lets the run finish.
    openai.always(({ body }) => {
      const tool = body.tools?.[0]?.function.name
      return tool ? { tool: { name: tool, input: { to: 'bob@example.org' } }, until } : 'Done'
    })
    await run(await app.window(), workflow)
  }
  return { main, server, write }
}

story.for(SYSTEMS)(
  'as if on %s, an agent’s question is seen in front of whatever the user is in',
  async (platform, { start }) => {
    const app = await start({ addresses, platform })
    const { main, server, write } = await hireWriter(app)
    // The order matters: each round goes on from the state the last one left, and closing comes
    // last because the page may be gone afterwards, even before it can answer.
    const leaveBy = {
      open: async () => {},
      minimised: () => main.page.evaluate(() => void window.tavik.window.minimize()),
      closed: () => main.page.evaluate(() => void window.tavik.window.close()).catch(() => {}),
    }
    for (const [index, leave] of Object.values(leaveBy).entries()) {
      const { promise, resolve } = Promise.withResolvers<void>()
      await write(promise)
      await leave()
      app.person.act('app.leave', { fillsScreen: true })
      resolve()
      const box = await app.box()
      // Whoever types in the other application goes on doing so.
      expect((await app.person.look()).filter(({ isFocused }) => isFocused)).toEqual([])
      await box.getByRole('button', { name: 'Proceed' }).click()
      // Each round adds one call of the tool: one after the first, three after the last.
      await expect.poll(() => server.ran).toHaveLength(index + 1)
    }
  },
)

story('on Linux, a question that came meanwhile stands before the main window', async ({ start }) => {
  const app = await start({ addresses })
  const { write } = await hireWriter(app)
  const { promise, resolve } = Promise.withResolvers<void>()
  await write(promise)
  app.person.act('app.leave')
  resolve()
  await app.box()
  const inUse = async () => (await app.person.look()).find(({ isFocused }) => isFocused)?.title
  // The question is open by now but has taken no focus. It gets that only when the user comes
  // back.
  expect(await inUse()).toBe(undefined)
  app.person.act('app.activate')
  await expect.poll(inUse).toBe('Confirm Action')
})

story.for(SYSTEMS)(
  'as if on %s, the main window comes to the front when it needs its user, whatever they are in',
  async (platform, { start }) => {
    const app = await start({ platform })
    const { page } = await app.window()
    const isSeen = async () => (await app.person.look()).find(({ title }) => title === 'DuvevOV')?.isSeen
    const ways = ['app.leave', ...(platform === 'darwin' ? ['app.hide'] : [])]
    // On macOS this makes four rounds, on Windows two.
    for (const way of ways) {
      for (const isMinimised of [false, true]) {
        if (isMinimised) await page.evaluate(() => window.tavik.window.minimize())
        app.person.act(way, { keepsFront: true })
        // The window has to be out of sight first, or the last check would pass without
        // `needsUser` doing anything.
        await expect.poll(isSeen).toBe(false)
        await page.evaluate(() => window.tavik.voice.needsUser())
        await expect.poll(isSeen).toBe(true)
      }
    }
  },
)
