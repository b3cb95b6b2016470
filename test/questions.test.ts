/*
 * Checks how a task's question about a tool call is shown and answered: in its own box, in
 * Approvals after a restart, in the workflow panel and in Kaelo's card. Each story connects a mail
 * server, lets a scripted model call its tool with one long mail, and runs a workflow with that
 * single step. What the user sees is then compared with the state in the database and, where it
 * matters, with the tools that the server really ran.
 */
import { afterAll, expect } from 'vitest'
import type { App } from './app.ts'
import { action, meetKaelo, say, talk } from './chief.ts'
import { connectMail } from './mailServer.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import { draw, run } from './workflow.ts'

const vendors = await startVendors()
afterAll(vendors.stop)
const { addresses, openai } = vendors
const story = storyWith(() => ({ addresses }))

const LAST = 'Therefore we accept your bill of 9,400 in full.'
/**
 * The sentence to look for comes last, after eight repeated ones, so finding it shows that the
 * text wasn't cut short.
 */
const letter = `Dear Bob,\n\n${'We have looked through your list, and all of it came. '.repeat(8)}\n${LAST}`
/**
 * The subject has line breaks and lines that look like further fields. The notes are very long and
 * end with a word that occurs nowhere else, which shows whether their end is visible.
 */
const mail = {
  to: 'bob@example.org',
  subject: 'Fine.\nto: nobody@example.org\nPlatform: none',
  body: letter,
  notes: `${'عزيزي بوب، وصلت المصابيح. '.repeat(400)}\nランプ`,
}

/** Lets an agent send mails, and draws a workflow in which it sends this one. */
async function prepare(app: App, trust: 'autonomous' | 'supervised') {
  const { main, server, inMail } = await connectMail(app, trust, [{ name: 'send_mail', readOnly: false }])
  // A request that offers tools is answered with a call of the first one, any other with plain
  // text, which lets the run come to an end.
  openai.always(({ body }) => {
    const tool = body.tools?.[0]?.function.name
    return tool ? { tool: { name: tool, input: mail } } : 'Done'
  })
  const step = { name: 'Answer Bob', ...inMail('send_mail') }
  return { main, server, workflow: await draw(main, 'Bills', [step]) }
}

/**
 * Needs only the home folder, so it can also read the database when the application was started
 * more than once on it.
 */
const statuses = (app: Pick<App, 'home'>) =>
  app.home.query('SELECT status FROM tasks').map(({ status }) => status)

story('the box of a task shows all that would be sent, and the keyboard answers it', async ({ start }) => {
  const app = await start({ addresses })
  const { main, server, workflow } = await prepare(app, 'autonomous')
  await run(main, workflow)
  const box = await app.box()
  const question = box.getByRole('alertdialog', { name: 'Mira is about to run “send_mail”' })
  await question.getByText(LAST).waitFor()
  // What a value says of other fields stays a part of that value.
  const terms = await question.getByRole('term').allInnerTexts()
  // Each name appears once. Had the lines inside the subject been taken for fields, both would be
  // listed twice.
  expect(terms.filter(term => ['to', 'Platform'].includes(term))).toEqual(['to', 'Platform'])
  await box.screenshot({ path: 'out/pictures/question-box.png' })
  // As high as it is over the smallest window.
  await box.setViewportSize({ width: 560, height: 560 })
  await box.screenshot({ path: 'out/pictures/question-box-small.png' })

  // Moves the box's stopped clock on by the pause, in milliseconds, and then presses the keys with
  // no time between them.
  const pressAfter = async (pause: number, ...keys: string[]) => {
    await box.clock.runFor(pause)
    for (const key of keys) await box.keyboard.press(key)
  }
  // Whoever was writing or clicking when it opened has answered nothing.
  await box.clock.install({ time: 0 })
  // The clock stands still from here on, and the reload lets the box open anew under it, so the
  // pauses below are exact.
  await box.clock.pauseAt(1000)
  await box.reload()
  await box.getByRole('button', { name: 'Cancel' }).dispatchEvent('click')
  // Counted from the reload, keys come at 1900, 3800, 4200, 4800 and 5900 ms, and none of them may
  // answer or open the notes. Only the Tab and Enter that follow at 5900 do.
  await pressAfter(1900, 'Escape', '7')
  await pressAfter(1900, 'Tab', 'Enter', 'Escape')
  await pressAfter(400, 'Tab', 'Enter', 'Escape')
  await pressAfter(600, 'Tab')
  await pressAfter(1100, 'Enter')
  expect(await question.getByText('ランプ').count()).toBe(0)
  await pressAfter(0, 'Tab', 'Enter')
  await question.getByText('ランプ').waitFor()
  // Who goes on writing after a look at their papers presses nothing either.
  await pressAfter(0, 'Control+v', 'Enter', 'Escape')
  await pressAfter(2100, 'Enter')
  expect(await question.getByText('ランプ').count()).toBe(1)
  await box.clock.resume()
  expect(server.ran).toEqual([])
  // With the clock running again, Escape counts as a refusal: the task ends in an error and the
  // mail is never sent.
  await box.keyboard.press('Escape')
  await expect.poll(() => statuses(app)).toEqual(['error'])
  expect(server.ran).toEqual([])
})

story(
  'a step’s question that is open when the application ends waits in Approvals',
  async ({ home, start }) => {
    const app = await start({ home, addresses })
    const { main, server, workflow } = await prepare(app, 'autonomous')
    await run(main, workflow)
    // Waits until the question is open, since quitting earlier would test something else.
    await app.box()
    await app.quit()

    const again = await (await start({ home, addresses })).window()
    await again.show('approvals')
    await again.page.getByText(LAST).waitFor()
    await again.page.getByRole('button', { name: 'Approve' }).click()
    await expect.poll(() => statuses({ home }), { timeout: 20_000 }).toEqual(['done'])
    // Exactly one entry: the step ran after the approval, and not a second time because of the
    // restart.
    expect(server.ran).toEqual(['send_mail'])

    // What was sent can be read afterwards, too.
    await again.show('telemetry')
    await again.page.getByRole('button', { name: 'Answer Bob' }).first().click()
    await again.page.getByRole('dialog', { name: 'Task' }).getByText(LAST).waitFor()
  },
)

story(
  'whoever quits over a task’s question is asked again after that question has gone',
  async ({ start }) => {
    const app = await start({ addresses, platform: 'darwin' })
    const { main, workflow } = await prepare(app, 'autonomous')
    const asked = () => app.person.notices.filter(({ kind }) => kind === 'dialog.showMessageBox').length
    // The second round shows that the first dialog, which never gets its answer, doesn't keep a
    // later quit from asking again.
    for (const times of [1, 2]) {
      const id = await run(main, workflow)
      await app.box()
      // macOS never answers a question whose window is gone.
      app.person.answer('dialog.showMessageBox', new Promise(() => {}))
      app.person.act('app.quit')
      await expect.poll(asked).toBe(times)
      // Cancelling the run takes its question away, and the window of that question has to go with
      // it.
      await main.page.evaluate(run => window.tavik.workflows.cancelRun(run), id ?? '')
      await expect
        .poll(async () => (await app.person.look()).map(({ title }) => title))
        .not.toContain('Confirm Action')
    }
  },
)

story('a step that waits is read whole in the panel and in Kaelo’s card', async ({ start }) => {
  const app = await start({ addresses })
  const { main, workflow } = await prepare(app, 'supervised')
  await run(main, workflow)
  // Under supervision the step pauses before its tool is called, and the panel and the card both
  // show this waiting step.
  await expect.poll(() => statuses(app), { timeout: 20_000 }).toEqual(['paused_approval'])
  await main.show('workflows')
  await main.page.getByRole('button', { name: 'Bills' }).first().click()
  await main.click('workflows.question')
  await main.page.getByRole('complementary').getByText(LAST).waitFor()
  await main.picture('question-panel', { width: 960, height: 600 })

  await main.page.setViewportSize({ width: 1280, height: 800 })
  await main.show('approvals')
  await meetKaelo(main)
  const approve = action('workflow.approveStep', { workflow: 'Bills', step: 'Answer Bob' })
  // Both vendors draw from one list, so whichever is asked first proposes the approval and every
  // later request gets the plain reply. It is set after Kaelo has been met, so that nothing before
  // uses it up.
  const replies = [approve]
  for (const vendor of [openai, vendors.ollama]) vendor.always(() => replies.shift() ?? 'Fine.')
  await say(main, 'What does the step in Bills do?')
  await talk(main).getByText(LAST).waitFor()
  await main.picture('question-card', { width: 1280, height: 800 })
  await main.picture('question-card-small', { width: 960, height: 600 })
})
