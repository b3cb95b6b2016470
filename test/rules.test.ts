import { expect } from 'vitest'
import { meetKaelo, say } from './chief.ts'
import { hire } from './hire.ts'
import { startGoogle } from './services/google.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'

/**
 * Both servers have to be up before the story is set up, because their addresses are handed to the
 * app in place of the real ones.
 */
const vendors = await startVendors()
const google = await startGoogle()
const story = storyWith(() => ({ addresses: { ...vendors.addresses, ...google.addresses } }))

/**
 * The model's tool call names this id and the Google server holds a sheet under it. If the two
 * differed, the rows would not arrive where `rows` counts them.
 */
const SHEET = 'a-spreadsheet-of-the-user-01'
const APPEND = 'spreadsheets.values.append'
/** What questions call it. */
const ADD_ROWS = 'Add rows below those of a sheet'

story('what the user has always approved earns a rule, which holds until they revoke it', async ({ app }) => {
  const first = await app.window()
  await meetKaelo(first)
  await hire(first, { Mira: 'supervised' })
  const main = await app.window()
  vendors.ollama.always('Hello!')
  // Each request is answered with a call of the first tool it offers, whose name is taken from the
  // request itself. The call holds one row of two cells, so a run that goes through adds one to
  // the count.
  vendors.openai.always(({ body }) => ({
    tool: {
      name: body.tools[0].function.name,
      input: { spreadsheetId: SHEET, range: 'Sales', values: [['Lamp', '2']] },
    },
  }))
  // The tab `Sales` starts empty, so the counts below begin at 0.
  google.spreadsheets.set(SHEET, { Sales: [] })
  const token = google.issue(
    ['spreadsheets', 'drive'].map(scope => `https://www.googleapis.com/auth/${scope}`),
  )
  const given = await main.page.evaluate(async accessToken => {
    const { agents, platforms, providers } = window.tavik
    const workspaceId = 'ws-default'
    const cloud = { vendor: 'openai', name: 'OpenAI', type: 'cloud', defaultModel: '' } as const
    const { id: openai } = await providers.add({ ...cloud, enabled: true }, 'key')
    // Used for the new connection and again for the agent's permission, so that both name the same
    // platform.
    const names = { platformId: 'google_workspace', platformName: 'Google', platformIcon: '', category: '' }
    // The token is said to expire in 3,600,000 ms, which is one hour, so it stays valid for the
    // whole test.
    const added = await platforms.add(
      { workspaceId, authType: 'oauth2', alias: 'Ann', ...names },
      undefined,
      { accessToken, expiresAt: new Date(Date.now() + 3_600_000).toISOString() },
    )
    // Stops with the app's own message, and lets TypeScript know that `credential` exists on the
    // lines below.
    if (!added.success) throw new Error(added.error)
    const { id: credentialId } = added.credential
    const mira = (await agents.list(workspaceId)).find(({ name }) => name === 'Mira')
    // `requiresApproval` is what makes the runs below ask. The rule later overrides it, which the
    // text about access that asks for approval confirms.
    const access = { accessLevel: 'write', requiresApproval: true, allowedActions: [] } as const
    await agents.update(mira?.id ?? '', {
      aiPermissions: { allowedTools: [], allowedProviderIds: [openai], maxTokensPerTask: 1000 },
      webPlatformPermissions: [{ ...names, ...access, credentialId }],
    })
    // Goes into each task that `act` starts. The account is connected as `google_workspace`, but
    // the tasks name `google_sheets`, the platform that the offer of the rule speaks of.
    return { agentId: mira?.id ?? '', platformCredentialId: credentialId, platformId: 'google_sheets' }
  }, token)

  /** Carries out an action, for which the user is asked if there is an answer. */
  const act = async (capabilityId: string, answer?: 'Proceed' | 'Cancel', isTicked?: boolean) => {
    // Not awaited yet, because the run can't end until its question is answered: waiting here
    // would block the answer that it waits for. Without an `answer`, the call returns just when
    // the run ends by itself, which is how the test shows that no question holds it up.
    const done = main.page.evaluate(
      task => window.tavik.trackB.executePlatformTask({ ...task, instruction: 'Do it' }),
      { ...given, capabilityId },
    )
    if (answer) await app.answerBox(answer, isTicked)
    await done
  }
  // Gives undefined if the sheet or the tab is missing, so a comparison with a number fails then
  // instead of passing as 0.
  const rows = () => google.spreadsheets.get(SHEET)?.Sales?.length

  // The runs go one after another, so each question is answered before the next run starts. Five
  // approvals add five rows.
  for (let n = 0; n < 5; n++) await act(APPEND, 'Proceed')
  expect(rows()).toBe(5)
  // The offer of a rule is looked for after this message to the chief, in the same window.
  await say(main, 'Hello')
  await main.page.getByText(`Always approve “${ADD_ROWS}” in Google Sheets without asking?`).waitFor()
  await main.page.getByText('every account there (Ann), and for all agents').waitFor()
  await main.picture('rules-offer', { width: 1280, height: 800 })
  await main.picture('rules-offer-small', { width: 960, height: 600 })
  await main.click('chief.approve.rule')
  await main.page.getByText('it applies once you ratify it').waitFor()
  // Approving the offer isn't enough, as the rule applies once it is ratified. This run is
  // therefore still asked about, and it adds the sixth row.
  await act(APPEND, 'Proceed')

  await main.click('app.openSettings')
  await main.click('settings.governance')
  // The entry is found by its text and kept as a locator, which is evaluated anew at each use. It
  // thus still finds the entry after its state changes from ratified to revoked.
  const rule = main.page.getByRole('listitem').filter({ hasText: `Auto-approve "${ADD_ROWS}"` })
  await rule.getByRole('button', { name: /^Ratify/ }).click()
  // `exact` matters because a plain text search ignores case and accepts parts of a text, so a
  // longer sentence with this word would match too.
  await rule.getByText('ratified', { exact: true }).waitFor()
  await rule.getByRole('button', { name: /^Details/ }).click()
  await rule.getByText('all, even those whose access asks for approval').waitFor()
  // No answer is given, since the ratified rule approves the run. The count goes from 6 to 7.
  await act(APPEND)
  expect(rows()).toBe(7)
  // Deleting is never left to a rule, so the user is asked, and declines here.
  await act('spreadsheets.values.clear', 'Cancel')
  expect(rows()).toBe(7)

  // Waiting for the new state below makes sure that the revocation has arrived before the next run
  // starts.
  await rule.getByRole('button', { name: /^Revoke/ }).click()
  await rule.getByText('revoked', { exact: true }).waitFor()
  // The question is back. Cancelling it shows both that it was asked and that a refused run adds
  // nothing, so the count stays at 7.
  await act(APPEND, 'Cancel')
  expect(rows()).toBe(7)

  // The user ticks the box in one question. Questions about the same action in this account then end, until the user
  // wants them back.
  await act(APPEND, 'Proceed', true)
  // Runs without a question because of the tick in the run before. Together the two add two rows,
  // from 7 to 9.
  await act(APPEND)
  // The tick covers the action it was given for, so clearing still asks, and the refusal leaves
  // the rows alone.
  await act('spreadsheets.values.clear', 'Cancel')
  expect(rows()).toBe(9)
  await main.picture('rules-no-questions', { width: 960, height: 600 })
  const tick = main.page.getByRole('listitem').filter({ hasText: `“${ADD_ROWS}” in Sheets` })
  await tick.getByRole('button', { name: /^Ask again/ }).click()
  // The entry has to be gone before the next run, which could otherwise start while questions are
  // still off and leave `answerBox` with nothing to answer.
  await tick.waitFor({ state: 'detached' })
  // Being asked again proves that the tick has been taken back, and the refusal keeps the count at
  // 9.
  await act(APPEND, 'Cancel')
  expect(rows()).toBe(9)
})
