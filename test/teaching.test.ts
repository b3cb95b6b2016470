/*
 * Takes agents through a whole education in the interface: a curriculum is sourced and ratified, a
 * module is studied, and a quiz and scenarios follow, then practice, graduation and a skill. The
 * scripted model decides how it goes, because the points it gives for a scenario let an agent pass
 * or fail. So a script has to be in place before the step that depends on it. The stories share
 * vendors and sites, but only the first uses the shared application.
 */
import { expect } from 'vitest'
import { action, button, meetKaelo, say, talk } from './chief.ts'
import { meetTeachers, PLAN, source } from './curricula.ts'
import { hire } from './hire.ts'
import { school, startSites } from './sites.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import { lessons } from './vendors/teaching.ts'
import type { AppWindow } from './window.ts'

const vendors = await startVendors()
const sites = await startSites({ 'school.example': school })
const story = storyWith(() => ({ addresses: vendors.addresses, env: sites.env }))

/** By module: its page. The fifth doesn't exist. */
const plan = [1, 2, 3, 4, 0, 6].map(page => [`http://school.example/${page}`])

async function setUp(main: AppWindow) {
  await meetKaelo(main)
  await main.show('teach')
  await main.click('teach.set-up-hr')
  await main.type('hrOnboarding.name', 'Ansel')
  await main.click('onboarding.hr.complete')
  // Waits until the notice has gone, so that callers can count on the HR agent.
  await main.page.getByText('There is no HR agent yet').waitFor({ state: 'detached' })
}

/** Approves the steps of the HR agent, which wait one after the other. */
async function approveSteps(main: AppWindow, count: number) {
  await main.show('approvals')
  // A further step may appear only after the one before is approved, so each round waits for its
  // own mark: with a `count` of 2, first for `nth(0)`, then for `nth(1)`. `count` has to fit the
  // steps that really come. With one too many, the click would wait for a button that never
  // appears.
  for (let done = 0; done < count; done++) {
    await button(main, 'approvals.approve').first().click()
    await main.page.getByText('✓ Approved').nth(done).waitFor()
  }
}

story('an agent studies a subject and is examined, by a small model alone', async ({ app }) => {
  await hire(await app.window(), { Tove: 'autonomous' })
  const main = await app.window()
  const { page } = main
  await setUp(main)
  // Scenario 4 gets 2 points and the others 5. That one is enough to fail the examination.
  const points = (scenario: number) => (scenario === 4 ? 2 : 5)
  // The last function speaks for the chief. A message with `Teach Tove` gets the action that
  // starts the sourcing; the request after it ends with another message, and gets the closing
  // sentence.
  vendors.ollama.always(
    lessons({ plan, points, isChatty: true }, ({ body }) =>
      body.messages.at(-1).content.includes('Teach Tove')
        ? action('curriculum.source', { agent: 'Tove', domain: 'Energy labels' })
        : 'I have begun.',
    ),
  )

  await say(main, 'Teach Tove about energy labels')
  await talk(main).getByText('I have begun.').waitFor()
  await expect.poll(() => main.control('app.play-click-3.approvals').innerText()).toContain('1')
  await main.show('approvals')
  const card = page.getByRole('region', { name: 'Curriculum: Energy labels' })
  // The fifth entry of `plan` leads to a page that doesn't exist, so a module is dropped from
  // path-b. Path-a can still be ratified.
  await card.getByText('module dropped: path-b/"Daily work"').waitFor()
  await card.getByRole('button', { name: 'RATIFY PATH-A' }).click()
  await card.getByText('Status: ratified').waitFor()

  await main.show('teach')
  await main.click('teach.run-module')
  await page.getByText('This study waits for your approval').waitFor()
  await approveSteps(main, 4)

  await main.show('teach')
  await page.getByText('Tove has passed the quiz').waitFor()
  await main.click('teach.run-scenarios')
  await page.getByText(/Tove failed on “Accuracy”\. Next, Tove practises it/).waitFor()
  await page.getByRole('tab', { name: 'Practice 20/20' }).first().click()
  await page.getByText('For scenario 1 I would take the lamp with 40 watts.').waitFor()
  await page.getByText('Scenario 1 is answered from the sources.').waitFor()
})

story(
  'an agent fails, practises and graduates, and its tasks follow what it has shown',
  async ({ start }) => {
    const app = await start({ addresses: vendors.addresses, env: sites.env })
    const main = await meetTeachers(app)
    const { page } = main
    // Ada is supervised so that the steps of her study wait for approval, which `studied` relies
    // on. Her id is returned because the tasks at the end are sent to her by it.
    const ada = await page.evaluate(async () => {
      const { agents } = window.tavik
      const agentId = (await agents.list('ws-default')).find(({ name }) => name === 'Ada')?.id ?? ''
      await agents.setTrustMode({ agentId, mode: 'supervised' })
      return agentId
    })
    // Replaces the model's script: scenarios in `failed` get 2 points, all others 5. `teach(4)`
    // stays in force for both studies, until `teach(105, 107)` takes its place.
    const teach = (...failed: readonly number[]) =>
      vendors.ollama.always(
        lessons({ plan: PLAN, isChatty: true, points: scenario => (failed.includes(scenario) ? 2 : 5) }),
      )
    teach(4)
    const id = await source(main, 'Ada', 'Energy labels')
    await page.evaluate(each => window.tavik.education.ratify(each, 'path-a'), id)

    /** Approves Ada's steps until the study has ended. Those of the HR agent don't wait. */
    const studied = async () => {
      // Works only while a scenario is set to fail, since the last wait is for the notice that
      // follows a failed examination.
      await main.show('teach')
      await main.click('teach.run-module')
      await page.getByText('This study waits for your approval').waitFor()
      await approveSteps(main, 2)
      await main.show('teach')
      await main.click('teach.run-scenarios')
      await page.getByText('Next, Ada practises it').waitFor()
    }
    await studied()

    // While the examination was under way, this one could still be the answer to score.
    await page.getByRole('tab', { name: 'Decides 20/20' }).waitFor()
    await page.getByRole('tab', { name: 'Decides Score it' }).click()
    // HR's reason may not be seen before the user has submitted scores. Afterwards the same text
    // is waited for.
    expect(await page.getByText('Scenario 4 is answered from the sources.').count()).toBe(0)
    await button(main, 'teach.score').click()
    const points = button(main, 'spotCheck.points')
    // `all()` doesn't wait. If the fields weren't there yet, it would give an empty list, and the
    // loop would fill in nothing.
    await points.first().waitFor()
    // The user gives 5 throughout where HR gave 2 for scenario 4, so the two verdicts differ.
    for (const field of await points.all()) await field.fill('5')
    await button(main, 'spotCheck.submit-my-scores').click()
    await page.getByText('For you it is a pass, for HR a fail.').waitFor()
    await page.getByText('Scenario 4 is answered from the sources.').waitFor()

    await main.click('teach.run-remediation')
    await page.getByText('Next, Ada studies “Daily work” and takes a quiz.').waitFor()
    await studied()
    // Scenario 4 gets full points from here on, but 105 and 107 don't. This practice has to fail
    // as well, because the choice below is offered after a failure.
    teach(105, 107)
    await main.click('teach.run-remediation')
    await page.getByText('How it goes on is your choice.').click()
    await button(main, 'failureChoice.demonstrated').fill('Reads every label that a lamp can have')
    await button(main, 'failureChoice.graduate-narrowed').click()
    await page.getByText('graduated-narrowed', { exact: true }).waitFor()

    await main.show('teach')
    // Empties the field, then types with the keyboard. If the field put a number back as soon as
    // it was empty, the value wouldn't be a plain `3`.
    await main.type('teach.module-order', '')
    await page.keyboard.type('3')
    expect(await main.control('teach.module-order').inputValue()).toBe('3')
    // With module 3 declared as not run, no module is open any more, and the graduation can
    // follow.
    await main.type('teach.not-run-reason', 'No such lamps here')
    await main.click('teach.declare-not-run')
    await page.getByText('All modules are settled.').waitFor()
    await main.click('teach.graduate')
    await page.getByText('Until HR has written the skill, Ada works as before.').waitFor()
    await main.click('teach.author-skill')
    await page.getByText("Ada's tasks on this subject follow the skill").waitFor()
    await page.getByText('it mentions Energy labels, Daily work, Hard cases, energy class').waitFor()
    // A page that was studied may have had its say in it.
    await page.locator('pre', { hasText: 'Ask for the room first' }).waitFor()
    await main.picture('skill-written', { width: 1280, height: 800 })
    await main.picture('skill-written-small', { width: 960, height: 600 })

    await main.show('approvals')
    await page.getByText('This holds for all that Ada does.').waitFor()
    await button(main, 'trustProposal.ratify').click()
    await page.getByText('Trust is Semi now.').waitFor()

    // Sends a task to Ada, and returns the first request whose body contains its text. So the text
    // may not occur in an earlier request, and may hold no quotes, since JSON would escape them.
    const told = async (text: string) => {
      // The fallback is for requests without a body: `JSON.stringify(undefined)` gives no string,
      // and `includes` would throw.
      const sent = () =>
        vendors.ollama.asked.map(({ body }) => JSON.stringify(body ?? '')).find(each => each.includes(text))
      await main.show('telemetry')
      await main.type('app.dispatch-a-task-to-your-agents-shi', text)
      await main.invoke('app.dispatch-agent', ada)
      await main.click('app.play-click-2')
      await expect.poll(sent).toBeDefined()
      return sent()
    }
    // The skill has to go along with the first two tasks, though the second doesn't name the
    // subject. The third shares the word `labels` with it, and still may not get the skill.
    expect(await told('Explain the energy labels')).toContain('Ask for the room first')
    expect(await told('How many lumens has a candle?')).toContain('Ask for the room first')
    expect(await told('Print the labels for our jam')).not.toContain('Ask for the room first')
  },
)

story('whoever watches a study sees how it goes, can stop it, and finds it again', async ({ start }) => {
  const main = await meetTeachers(await start({ addresses: vendors.addresses, env: sites.env }))
  const { page } = main
  const teacher = lessons({ plan: PLAN })
  vendors.ollama.always(teacher)
  // Ladders comes last, and is the one that stands open at first. Once Energy labels has been
  // studied, leaving the view and coming back has to open that one instead.
  for (const [agent, subject] of [
    ['Ada', 'Energy labels'],
    ['Ben', 'Ladders'],
  ] as const) {
    const id = await source(main, agent, subject)
    await page.evaluate(each => window.tavik.education.ratify(each, 'path-a'), id)
  }
  const subject = (name: string) => page.getByRole('button', { name })
  const isOpen = (name: string) => expect.poll(() => subject(name).getAttribute('aria-expanded')).toBe('true')
  await main.show('teach')
  await isOpen('Ladders')

  // Falls silent at the quiz only, so the study gets that far and is still running when it is
  // ended by hand.
  vendors.ollama.always(asked =>
    /Answer the quiz/.test(asked.body.messages.at(-1).content) ? { ending: 'silence' } : teacher(asked),
  )
  await subject('Energy labels').click()
  await main.click('teach.run-module')
  await page.getByText(/quiz answers · 0:\d\d/).waitFor()
  await main.click('teach.end-study')
  await page.getByText('The study was cancelled before the quiz was graded').waitFor()
  // Ending the study has to end its tasks too, also the one that still waits for the quiz answers.
  await expect
    .poll(() => page.evaluate(() => window.tavik.tasks.list('ws-default', { status: 'running' })))
    .toEqual([])

  // With the silent script still in place, the second run would hang at the quiz like the first.
  vendors.ollama.always(teacher)
  await main.click('teach.run-module')
  await page.getByText('Ada has passed the quiz').waitFor()
  await main.show('events')
  await main.show('teach')
  await isOpen('Energy labels')

  const wished = main.control('teach.domain')
  await main.type('teach.domain', 'Lamps')
  await main.click('teach.source')
  // An accepted subject empties the field. Waiting for that keeps it from wiping out the next one.
  await expect.poll(() => wished.inputValue()).toBe('')
  await page.evaluate(async () => {
    const { providers } = window.tavik
    for (const { id } of await providers.list()) await providers.remove(id)
  })
  await main.type('teach.domain', 'Vases')
  await main.click('teach.source')
  await page.getByText('No model provider is ready').waitFor()
  // Without a provider the request is refused, and what was typed has to stay, so that it can be
  // sent again.
  expect(await wished.inputValue()).toBe('Vases')
})
