/*
 * Goes through the setup as a user does, in three stories that share one set of vendors. The first
 * performs `steps` in order, compares the progress kept on disk after each, and starts the
 * application again on the same home when it has ended; it then goes on to a first agent and task.
 * The other two send an application back into its setup by `setUpAgain`: one skips it, the other
 * confirms what is stored and expects the settings unchanged.
 */
import { mkdirSync, readFileSync } from 'node:fs'
import { expect } from 'vitest'
import type { App } from './app.ts'
import { signIn } from './signIn.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import type { AppWindow } from './window.ts'

const vendors = await startVendors()
const { addresses } = vendors
const story = storyWith(() => ({ addresses }))

const KEY = 'sk-right'
vendors.anthropic.accept(KEY)

/** The steps of the first run by name, with what a new user does in each. */
const steps: Readonly<Record<string, (main: AppWindow, app: App) => Promise<void>>> = {
  async DUVEVOV(main) {
    await main.waitForControl('onboarding.begin')
    // The button needs the focus for the keys to reach it. Until `up`, Playwright sends the
    // further `down` calls as repeats of one press, and the story then expects exactly one step to
    // be done.
    await main.control('onboarding.begin').focus()
    // Stands for a key that is held down.
    for (let times = 0; times < 5; times++) await main.page.keyboard.down('Enter')
    await main.page.keyboard.up('Enter')
  },
  async WORKSPACE(main, app) {
    const parent = app.home.inside('Work')
    mkdirSync(parent)
    // The answer has to be ready before the click that opens the dialog.
    app.person.answer('dialog.showOpenDialog', { canceled: false, filePaths: [parent] })
    await main.type('onboarding.workspace-name', 'Second')
    await main.click('onboarding.ctrl')
    // Choosing another folder ends the application, so the step is over when the process is; the
    // story starts the next one.
    await app.ended
  },
  async MEMORY(main, { home }) {
    await main.page.getByText(`${home.inside('Work/Second')}/workspace/duvevov.db`).waitFor()
    // The spaces are meant: the button below and the stored name at the end of the story both have
    // to be without them.
    await main.type('onboarding.memory-manager-name', ' Lumen ')
    await main.page.getByText('CREATE LUMEN →').click()
  },
  async PROVIDERS(main) {
    // A low window, in which the refusal could end up out of sight.
    await main.page.setViewportSize({ width: 960, height: 600 })
    await main.type('onboarding.api-key', 'sk-wrong')
    await main.click('onboarding.save')
    const refusal = main.page.getByText('KEY REJECTED BY ANTHROPIC')
    await refusal.waitFor()
    // Being visible to Playwright doesn't rule out that something covers the line.
    // `elementFromPoint` gives the topmost element at a point, or null outside the window, so this
    // holds if the line's lower edge can really be seen.
    const isInSight = await refusal.evaluate(line => {
      const { left, bottom } = line.getBoundingClientRect()
      return document.elementFromPoint(left + 40, bottom - 4) === line
    })
    expect(isInSight).toBe(true)
    // Typed without a click or a selection. The field holds just the new key if it has kept the
    // focus and the refused key is replaced, not added to.
    await main.page.keyboard.type('sk-next')
    expect(await main.control('onboarding.api-key').inputValue()).toBe('sk-next')
    // A server of the user's own needs no key, and must not get the one that was meant for a vendor.
    await main.invoke('onboarding.vendor', 'custom')
    expect(await main.control('onboarding.api-key').inputValue()).toBe('')
    await main.invoke('onboarding.vendor', 'anthropic')
    await main.type('onboarding.api-key', KEY)
    await main.page.keyboard.press('Enter')
  },
  async SECURITY(main) {
    await main.page.getByText('COMPUTER USE: OFF').waitFor()
    // The user is still pressing Enter after the last step. That must have no effect here.
    await main.page.keyboard.press('Enter')
    await main.page.keyboard.press('Enter')
    await main.click('onboarding.go-online')
  },
  async CHIEF(main) {
    await main.click('onboarding.chief-personality.concise')
    await main.click('onboarding.initialize')
  },
  async VOICE(main) {
    await main.click('onboardingVoice.toggle-enabled')
    await main.click('onboardingVoice.voice.onyx')
    await main.click('onboardingVoice.test-voice')
    // No provider for speech is set up, so the test reports this, and saving must still lead on to
    // the next step.
    await main.page.getByText('NO_TTS_PROVIDER').waitFor()
    await main.click('onboardingVoice.save')
  },
  async HR(main) {
    await main.type('onboarding.e-g-aria-clio-nova', 'Aria')
    await main.page.keyboard.press('Enter')
  },
}

const ANSWER = `- **Research:** Digging through sources and summing them up.
- **Writing:** Drafts, edits and translations in your tone.
- **Analysis:** Comparing options and laying out what speaks for each.`

story(
  'a new user gets to a first finished task, though the application ends on the way',
  async ({ home, start }) => {
    // The home stays the same, so a new start continues from what the last one has stored.
    const begin = async () => {
      const app = await start({ home, addresses, firstRun: true })
      return { app, main: await app.window() }
    }
    // Reads the file itself, which works even while the application isn't running, as after the
    // step WORKSPACE.
    const stepsDone = () =>
      JSON.parse(readFileSync(home.inside('.duvevov-onboarding.json'), 'utf8')).completedNodes.length
    let { app, main } = await begin()
    // The keys keep the order in which they are written, and each is also the text looked for in
    // the current step. The index starts at 0, so after WORKSPACE, at 1, two steps must be done.
    for (const [index, [step, does]] of Object.entries(steps).entries()) {
      await main.page.locator('[aria-current=step]', { hasText: step }).waitFor()
      await does(main, app)
      await expect.poll(stepsDone).toBe(index + 1)
      // If the user has chosen another workspace, the application has ended and is started again.
      if (!app.isRunning()) ({ app, main } = await begin())
    }

    await main.waitForControl('onboarding.create-agent')
    // Enter and a double click ask for the agent several times over; the list at the end must
    // still contain a single Researcher.
    await main.page.keyboard.press('Enter')
    await main.control('onboarding.create-agent').dblclick()
    await main.waitForControl('onboarding.ctrl-3')
    // Killed between creating the agent and the first task, so the next start has to find its way
    // back to that point.
    await app.kill()
    ;({ app, main } = await begin())
    // Used up in this order: the first click meets the 402, the second the 529, and the automatic
    // repeat gets the answer.
    vendors.anthropic.next({ status: 402, text: 'No balance' }, { status: 529 }, ANSWER)
    await main.click('onboarding.ctrl-3')
    await main.page
      .getByText(/credit .* is used up: No balance.* skip this step and choose another provider/)
      .waitFor()
    await main.click('onboarding.ctrl-3')
    // The request is repeated without the user.
    await main.page.getByText(/^Anthropic .*It is asked again until/).waitFor()
    await main.page.getByText('Digging through sources').waitFor()
    await main.click('onboarding.enter-cockpit')
    await main.waitForControl('app.openSettings')
    // `toMatchObject` compares the length of an array too, so a fourth agent would fail here.
    expect(await main.page.evaluate(() => window.tavik.agents.list('ws-default'))).toMatchObject([
      { name: 'Kaelo', privilegedRoles: ['chief'] },
      { name: 'Aria', privilegedRoles: ['hr'] },
      { name: 'Researcher', privilegedRoles: [] },
    ])
    const chosen = await main.page.evaluate(async () => {
      const { chief, memoryManager } = window.tavik
      return [await chief.getConfig(), await memoryManager.getConfig()]
    })
    expect(chosen).toMatchObject([{ personality: 'concise' }, { agentName: 'Lumen' }])
    const { firstRun } = await main.page.evaluate(() => window.tavik.onboarding.getState())
    expect(firstRun).toBe(false)
  },
)

async function setUpAgain(main: AppWindow): Promise<void> {
  // The reset changes what is stored; the page shows the setup after loading anew, which is why
  // the reload comes before signing in.
  await main.page.evaluate(() => window.tavik.onboarding.reset())
  await main.page.reload()
  await signIn(main, { firstRun: true })
}

story('who skips the setup is told what is still missing', async ({ app }) => {
  const main = await app.window()
  await setUpAgain(main)
  await main.click('onboarding.skip-setup-go-to-cockpit')
  // Skipping takes a second press to confirm.
  await main.click('onboarding.skip-setup-go-to-cockpit.confirm')
  await main.page.getByText('Kaelo isn’t set up yet').waitFor()
  await main.waitForControl('app.provider-missing')
  await main.click('app.provider-missing')
  await main.waitForControl('settings.add-provider-2')
})

story('a second run starts from what is there and undoes none of it', async ({ app }) => {
  const main = await app.window()
  // Reads the four configurations afresh on each call, so that the state before and after can be
  // compared as a whole.
  const settings = () =>
    main.page.evaluate(async () => {
      const { chief, hr, memoryManager, voice } = window.tavik
      return Promise.all([chief.getConfig(), hr.getConfig(), memoryManager.getConfig(), voice.getConfig()])
    })
  await main.page.evaluate(async key => {
    const { chief, hr, memoryManager, providers } = window.tavik
    await providers.add(
      { vendor: 'anthropic', name: 'Mine', type: 'cloud', defaultModel: '', enabled: true },
      key,
    )
    const onboardingComplete = true
    await memoryManager.saveConfig({ agentName: 'Dora', memoryPolicy: 'Keep it short.', onboardingComplete })
    await chief.saveConfig({ personality: 'professional', seedAnswers: { q1: 'Speed' }, onboardingComplete })
    await hr.saveConfig({ agentName: 'Aria', onboardingComplete })
  }, KEY)
  // Taken after everything is saved and before the setup is opened again, or the comparison at the
  // end would prove nothing.
  const before = await settings()

  // From here nothing is typed. The names Dora and Aria on the buttons must come from what was
  // saved, and confirming them mustn't put defaults in its place.
  await setUpAgain(main)
  await main.click('onboarding.begin')
  await main.click('onboarding.use-this-workspace')
  await main.page.getByText('CREATE DORA →').click()
  // The provider answers, so the user isn't asked for one.
  await main.click('onboarding.go-online')
  await main.click('onboarding.initialize')
  await main.click('onboardingVoice.save')
  await main.page.getByText('INITIALIZE ARIA →').click()
  await main.click('onboarding.skip-enter-empty-cockpit')
  await main.waitForControl('app.openSettings')
  expect(await settings()).toEqual(before)
})
