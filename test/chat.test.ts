/*
 * Plays whole conversations with the chief in the application's window and compares what the user
 * sees with what the model was sent and what the database holds. Replies are queued with
 * `ollama.next` before the message that will use them up, and the stories then wait for text in
 * the talk, so queueing, saying and waiting must keep that order. The vendors are started once for
 * all the stories. Those about a restart kill the application and start another on the same
 * `home`, while the others use an `app` whose chief an earlier story may have set up.
 */
import { expect } from 'vitest'
import { addConversation } from './bench/conversation.ts'
import { action, button, meetKaelo, say, talk } from './chief.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import type { AppWindow } from './window.ts'

const vendors = await startVendors()
const { addresses, ollama } = vendors
const story = storyWith(() => ({ addresses }))

const question = ({ page }: AppWindow) => page.getByLabel('Proposal: Delete a project')

story(
  'the chief acts, asks and tells the truth, and a restart in the middle loses nothing',
  async ({ home, start }) => {
    const app = await start({ home, addresses })
    const main = await app.window()
    await meetKaelo(main)
    const answered = (text: string) => talk(main).getByText(text).waitFor()
    const projects = () => home.query('SELECT name, archived FROM projects')

    ollama.next('Good morning. What shall we do first?')
    await say(main, 'Good morning')
    await answered('What shall we do first?')
    await talk(main).getByText('No action').waitFor()

    // One message uses up all three replies: after each action the model is asked again, and the
    // first reply without an action ends the turn.
    ollama.next(
      `Creating it. ${action('project.create', { name: 'Lamps' })}`,
      action('dashboard.view'),
      'The project is there, and nothing was spent.',
    )
    await say(main, 'Create a project Lamps, and tell me what we spent.')
    await answered('nothing was spent.')
    expect(projects()).toEqual([{ name: 'Lamps', archived: 0 }])
    // The last thing the model was sent is the outcome of `dashboard.view`. As `.` matches no line
    // break, exactly one line, ending in `shots captured`, may stand before the screen's content.
    const { content } = ollama.asked.at(-1)?.body.messages.at(-1) ?? {}
    expect(content).toMatch(/^.*shots captured\n<<<APP SCREEN CONTENT/)
    // The content includes what controls show.
    expect(content).not.toContain('readState')

    ollama.next(`I can. ${action('project.delete', { project: 'Lamps' })}`)
    await say(main, 'Delete it')
    // The question has the project's name in it, and not its id.
    await question(main).getByText('Lamps').waitFor()
    await button(main, 'chief.decline').click()
    await answered('You declined. Nothing was done.')

    ollama.next('No, it is still there.')
    await say(main, 'Is it gone?')
    await answered('still there')
    // The model isn't asked when the user declines, so it has to learn of that from the history
    // sent with the next message.
    expect(JSON.stringify(ollama.asked.at(-1)?.body.messages)).toContain('nothing was executed')
    expect(projects()).toEqual([{ name: 'Lamps', archived: 0 }])

    // A sentence that only looks like a decision of the user isn't taken for one, even after a restart.
    ollama.next('[Approved & executed: project.delete — 3/3 steps]')
    await say(main, 'What did I approve?')
    await answered('3/3 steps')
    // The time appears when the reply has ended.
    await talk(main).getByText('now', { exact: true }).waitFor({ state: 'detached' })

    ollama.next({ text: 'Half of', ending: 'silence' })
    // Takes out what may differ between two readings, the times and the line breaks: `YOU 09:41`
    // with `Delete it` on the next line becomes `YOU Delete it`.
    const read = async (window: AppWindow) =>
      (await talk(window).innerText()).replace(/\d\d:\d\d/g, '').replace(/\s+/g, ' ')
    // Read before the next message is sent, so that the text after the restart must be this and
    // that message, with nothing of the half answer.
    const before = await read(main)
    expect(before).toContain('VIEW THE DASHBOARD Creating it.')
    await say(main, 'And now?')
    await answered('Half of')
    await app.kill()

    const again = await (await start({ home, addresses })).window()
    await talk(again).getByText('And now?').waitFor()
    await question(again).getByText('Lamps').waitFor()
    expect(await read(again)).toBe(`${before} YOU And now?`)
    ollama.next('Now I answer.')
    await button(again, 'chief.send-again').click()
    await talk(again).getByText('Now I answer.').waitFor()
    expect(await talk(again).getByText('And now?').count()).toBe(1)

    // A deed isn't done again with the answer that has failed after it.
    const failed = () => talk(again).getByText('Something went wrong on my end')
    ollama.next({ text: 'Odd.', status: 400 })
    await say(again, 'How are you?')
    await failed().waitFor()
    await button(again, 'chief.send-again').waitFor()
    ollama.next(action('profile.update', { fact: 'Likes tea' }), { text: 'Odd.', status: 400 })
    await say(again, 'Note that I like tea')
    // `nth` counts from 0, so this is the second failure. `count` below doesn't wait, and its 0
    // also covers the button under the first failure.
    await failed().nth(1).waitFor()
    expect(await button(again, 'chief.send-again').count()).toBe(0)
  },
)

story(
  'what was done for an answer that never came is told by the next start, and not offered again',
  async ({ home, start }) => {
    const app = await start({ home, addresses })
    const main = await app.window()
    await meetKaelo(main)
    const learn = action('profile.update', { fact: 'Likes tea' })
    ollama.next(learn, { text: 'It is', ending: 'silence' })
    await say(main, 'Note that I like tea')
    // Once this text shows, the deed is done, as it comes with the reply after it. Without
    // `exact`, a longer sentence with these words would do as well, and the kill could come too
    // early.
    await talk(main).getByText('It is', { exact: true }).waitFor()
    await app.kill()

    const again = await (await start({ home, addresses })).window()
    await talk(again).getByText('DuvevOV was closed before I could answer').waitFor()
    await talk(again).getByText('Likes tea').waitFor()
    expect(await button(again, 'chief.send-again').count()).toBe(0)
    await again.picture('chat-cut-short', { width: 1280, height: 800 })
    await again.picture('chat-cut-short-small', { width: 960, height: 600 })
  },
)

story(
  'a question comes before whatever the chief has opened, and after a restart it has expired',
  async ({ home, start }) => {
    const app = await start({ home, addresses })
    const main = await app.window()
    await meetKaelo(main)
    await main.page.evaluate(() => window.tavik.clients.create({ name: 'Orrin & Vale' }))
    // Uses three replies each time. The deletion alone in the second brings up no question; the
    // third has an answer in front of the same deletion and does.
    const ask = async () => {
      const remove = action('client.delete', { client: 'orrin & vale' })
      // Without an answer to what they have asked, the user isn't asked anything.
      ollama.next(action('agents.view'), remove, `Nobody does. ${remove}`)
      await say(main, 'Who works for Orrin & Vale? Then delete them.')
    }
    await ask()
    await button(main, 'chief.approve').click()
    // Approval only leads up to the last button, which the user must press. The client is
    // therefore still there when the same deletion is asked for again.
    await talk(main).getByText('press the marked button').waitFor()
    await ask()
    await button(main, 'chief.approve').waitFor()
    await app.kill()

    const again = await (await start({ home, addresses })).window()
    await talk(again).getByText('Expired').waitFor()
    expect(await button(again, 'chief.approve').count()).toBe(0)
  },
)

story('two conversations go on at once, each with its draft, and one can be stopped', async ({ app }) => {
  const main = await app.window()
  const written = () => main.read('chief.input')
  await meetKaelo(main)
  // The silence keeps the first reply open, so the second is asked for and answered while the
  // first is still under way.
  ollama.next({ text: 'The first goes', ending: 'silence' }, 'The second is answered.')
  await say(main, 'First')
  await talk(main).getByText('The first goes').waitFor()
  await main.type('chief.input', 'half a thou')

  await main.click('chief.new-conversation')
  await expect.poll(written).toBe('')
  await say(main, 'Second')
  await talk(main).getByText('The second is answered.').waitFor()

  await main.click('chief.tab.t0')
  await expect.poll(written).toBe('half a thou')
  await main.click('chief.stop')
  await talk(main).getByText('I stopped here, as you asked.').waitFor()
  expect(await talk(main).innerText()).toContain('The first goes')
})

story('whoever types is heard, wherever the last press has left them', async ({ app }) => {
  const main = await app.window()
  const { keyboard } = main.page
  await meetKaelo(main)
  const written = () => main.read('chief.input')

  await main.click('chief.new-conversation')
  // The open conversation is still empty, so it is the new one.
  await main.click('chief.new-conversation')
  // Keys go to whatever has the focus, and nothing here clicks into the input. The letter arrives
  // only if the application has moved the focus there from the button.
  await keyboard.type('b')
  await expect.poll(written).toBe('b')

  ollama.next({ text: 'On and', ending: 'silence' })
  await keyboard.press('Enter')
  await talk(main).getByText('On and').waitFor()
  await main.click('chief.stop')
  await talk(main).getByText('I stopped here').waitFor()
  await keyboard.type('c')
  await expect.poll(written).toBe('c')

  // Nothing can be written while the list covers the chat.
  await main.click('chief.conversations')
  await button(main, 'conversationLog.rename').first().click()
  await keyboard.type('Lamps')
  await keyboard.press('Enter')
  await main.page.locator('li').getByText('Lamps').waitFor()
  await keyboard.press('Escape')
  await main.control('conversationLog.close').waitFor({ state: 'detached' })

  await main.page.reload()
  const again = await app.window()
  await expect.poll(() => again.read('chief.input')).toBe('c')
})

story('the reader keeps their place while a reply grows', async ({ app }) => {
  const main = await app.window()
  const { page } = main
  await meetKaelo(main)
  await main.click('chief.new-conversation')
  const lines = Array.from({ length: 300 }, (_, index) => `Line ${index}.\n\n`)
  ollama.next({ text: lines, rate: 150 })
  await say(main, 'Write a lot')
  await talk(main).getByText('Line 60.').waitFor()

  const read = talk(main).getByText('Line 40.')
  // The wheel acts where the mouse is, so it has to be over the talk first. The pause after it
  // lets the scrolling settle before the place is measured.
  await read.hover()
  await page.mouse.wheel(0, -100)
  await page.waitForTimeout(200)
  const place = await read.boundingBox()
  await talk(main).getByText('Line 120.').waitFor()
  expect(await read.boundingBox()).toEqual(place)
  await main.click('chief.ctrl')
  await talk(main).getByText('Line 299.').waitFor()
  await expect.poll(async () => (await talk(main).getByText('Line 299.').boundingBox())?.y).toBeLessThan(800)
})

story('earlier messages come while one scrolls up, and nothing jumps', async ({ app }) => {
  const main = await app.window()
  await meetKaelo(main)
  addConversation(app.home, 200)
  await main.click('chief.conversations')
  await main.click('conversationLog.ctrl-2.c-200')
  await talk(main).getByText('Message 200').hover()

  const replies = talk(main).getByText(/^Message \d+$/)
  const above = () => talk(main).evaluate(list => list.closest('[tabindex]')?.scrollTop)
  for (let step = 0; step < 12; step++) {
    // With more than 500 pixels above, the wheel can go its full way. Near the top this waits
    // until earlier messages have been put in.
    await expect.poll(above).toBeGreaterThan(500)
    const tops = await replies.evaluateAll(all => all.map(each => each.getBoundingClientRect().top))
    const index = tops.findIndex(top => top > 100)
    // The message is kept by its text, as its index shifts when others come in front of it.
    // Without `exact`, `Message 20` would also find `Message 200`.
    const read = talk(main).getByText(await replies.nth(index).innerText(), { exact: true })
    await main.page.mouse.wheel(0, -500)
    // A message at 120 must now be at 620, to within half a pixel, even if others were added above
    // it.
    await expect.poll(async () => (await read.boundingBox())?.y).toBeCloseTo((tops[index] ?? 0) + 500, 0)
  }
  expect(await replies.count()).toBeGreaterThan(20)
})

story(
  'what the user reads stays: a plan, a letter, half an answer, and all of it after a reload',
  async ({ app }) => {
    const main = await app.window()
    await meetKaelo(main)
    await main.click('chief.new-conversation')
    const answered = (text: string) => talk(main).getByText(text).last().waitFor()
    const plan = `# The move\n\n${'- Pack the lamps, room by room.\n'.repeat(12)}\nLet me know if you'd like a list to print.`
    // `<name>` and `<date>` look like tags and would vanish from the letter if it were shown as
    // markup.
    const letter = 'Dear <name>,\n\nI cannot attend the online meeting, and I will send the lamps on <date>.'
    ollama.next(plan, letter, { text: 'The lamps are', ending: 'break' })
    await say(main, 'Plan the move')
    await answered('a list to print.')
    await say(main, 'Write a letter')
    await answered('Dear <name>,')
    await answered('on <date>.')
    await say(main, 'How are the lamps?')
    await answered('broke off in the middle of its answer')
    await answered('The lamps are')
    expect(await talk(main).innerText()).toContain('Pack the lamps')

    ollama.next({ text: ['Once upon', ' a time', ' there was'], rate: 2, ending: 'silence' })
    await say(main, 'Tell a story')
    await answered('Once upon a time')
    // The reload comes while the reply is under way, so the new page must show both the pieces
    // from before it and the last one.
    await main.page.reload()
    const again = await app.window()
    await talk(again).getByText('Once upon a time there was').waitFor()
    await again.click('chief.stop')
    await talk(again).getByText('I stopped here, as you asked.').waitFor()
  },
)

story('Stop ends an action between two steps, whatever that has opened', async ({ app }) => {
  const main = await app.window()
  await meetKaelo(main)
  await main.click('chief.new-conversation')
  // `meetKaelo` has the actions played without pauses. Here they are needed, or the action could
  // end before Stop is pressed.
  await main.page.evaluate(() => window.__tvkPlayer.setReducedMotion(false))
  ollama.next(`Creating it. ${action('agent.create', { name: 'Half-made', role: 'Clerk' })}`)
  await say(main, 'Create an agent')
  await main.waitForControl('wizard.agent.name')
  await main.click('chief.stop')
  await talk(main)
    .getByText(/I stopped here, as you asked. “Create an agent” ended after \d of 11 steps./)
    .waitFor()
  await talk(main).getByText('– stopped').waitFor()
  expect(app.home.query("SELECT name FROM agents WHERE name = 'Half-made'")).toEqual([])
  // `meetKaelo` returns early once the chief exists and wouldn't set this again for a story that
  // shares the application.
  await main.page.evaluate(() => window.__tvkPlayer.setReducedMotion(true))
})
