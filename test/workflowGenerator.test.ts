/*
 * Takes the workflow generator through its dialog in the app's window while a scripted Ollama
 * answers as the model. The tests hire agents, set the model's answer for each stage with
 * answerWith, open the dialog and go from description through questions and plan to draft. What
 * comes of it is read from the screen, through window.tavik and, where runs or ids matter, by SQL
 * from the test's home. The vendors are started once and shared by the tests here, so the answers
 * have to be set before the press that sends the request.
 */
import { expect } from 'vitest'
import { action, meetKaelo, say, talk } from './chief.ts'
import { hire } from './hire.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import type { Reply } from './vendors/reply.ts'
import type { AppWindow } from './window.ts'

/**
 * The top-level await holds back the tests until the vendors' addresses exist, since the stories
 * and the explicit starts below both pass them to the app.
 */
const vendors = await startVendors()
const { addresses, ollama } = vendors
const story = storyWith(() => ({ addresses }))

/**
 * Each picture is named by the width alone, so two sizes of equal width would get the same name.
 */
const SIZES = [
  { width: 960, height: 600 },
  { width: 1280, height: 800 },
]

/** The answers of the model at each stage of the generator. To an agent, it repeats the instruction. */
interface Says {
  readonly expanded?: Script
  readonly questions?: readonly string[]
  /**
   * Replaces the whole answer of the check, so questions has no effect beside it.
   */
  readonly check?: Script
  readonly plan?: Script
  readonly draft?: Script
}

/**
 * A string is the whole answer. The object form also controls how the answer goes out, such as one
 * that falls silent or breaks off.
 */
type Script = string | Reply

const planned = {
  description: 'Answers each enquiry.',
  triggerType: 'manual',
  triggerDisplay: 'Manual',
  steps: [
    { name: 'Sort', action: 'Tells complaints from orders', agentName: 'Juno' },
    { name: 'Apologise', action: 'Answers a complaint', agentName: 'Otto' },
    { name: 'Offer', action: 'Answers an order', agentName: 'Otto' },
    { name: 'Note', action: 'Notes the answer', agentName: 'Juno' },
  ],
}
/**
 * The agent is given by name, as in the plan. The additions are spread last, so they would win
 * over a field of the same name.
 */
const step = (name: string, agentId: string, more = {}) => ({
  name,
  agentId,
  instructionTemplate: `${name}!`,
  ...more,
})
/**
 * Targets count from 1: Complaint leads to step 2, Apologise, and Order to step 3, Offer.
 */
const branches = [
  { label: 'Complaint', targetStepIndex: 2 },
  { label: 'Order', targetStepIndex: 3 },
]
/**
 * Has the same step names, agents and order as the plan, because a draft that differs from the
 * approved plan is refused. Apologise names step 4 as its next, or it would not pass over Offer,
 * the other branch. Offer needs no such jump, for Note comes right after it.
 */
const drafted = {
  trigger: { type: 'manual' },
  steps: [
    step('Sort', 'Juno', { nodeType: 'decision', branches }),
    step('Apologise', 'Otto', { nextStepIndex: 4 }),
    step('Offer', 'Otto'),
    step('Note', 'Juno'),
  ],
}

const PLAN = JSON.stringify(planned)
const DRAFT = JSON.stringify(drafted)

/**
 * Tells the stages apart by words in the system message, so a changed prompt there needs a change
 * here. Whatever matches none of them counts as an agent's request and gets its own user message
 * back. The flag lives in this call, so every call starts with the questions unasked.
 */
function answerWith(says: Says): void {
  const { expanded = '1. Sort the enquiry. 2. Answer it.', questions = [], plan = PLAN, draft = DRAFT } = says
  let asked = false
  ollama.always(({ body }) => {
    const [{ content: system }, user] = body.messages
    if (system.includes('brief expander')) return expanded
    if (system.startsWith('You judge')) {
      // With one question, the first check says that the description is not sufficient and the
      // second says that it is. Without this turn, the generator would be told again that
      // something is missing after the user has answered. With no questions, the first check
      // already passes.
      const sufficient = asked || questions.length === 0
      asked = true
      return says.check ?? JSON.stringify({ sufficient, questions })
    }
    if (system.startsWith('You summarise')) return plan
    if (system.startsWith('You are a workflow architect')) return draft
    return user.content
  })
}

const OPENER = 'workflows.generate-a-workflow-from-descripti'

async function pictures(main: AppWindow, state: string): Promise<void> {
  for (const size of SIZES) await main.picture(`generator ${state} ${size.width}`, size)
}

story(
  'a description becomes a workflow that does one branch’s steps and none of another’s',
  async ({ start, home }) => {
    const app = await start({ addresses, home })
    await hire(await app.window(), { Juno: 'autonomous', Otto: 'autonomous' })
    const main = await app.window()
    const { page } = main
    answerWith({ questions: ['Who writes?', 'In which language?'] })
    await main.show('workflows')
    await main.click(OPENER)
    await pictures(main, 'description')
    // Typed without a click into the field first, so this also needs the opened dialog to put the
    // focus there.
    await page.keyboard.type('Answer the enquiries that I paste, and keep a log')
    await main.click('workflows.generate')
    await page.getByText('In which language?').waitFor()
    await pictures(main, 'questions')
    // Only the first of the two questions gets an answer. The plan has to come although the second
    // stays empty.
    await page.keyboard.type('Clients')
    await page.keyboard.press('Enter')
    await page.getByText('Review Plan').waitFor()
    await pictures(main, 'plan')
    // Has to be read before the plan is accepted, because building the draft sends a further
    // request and this one would no longer be the last.
    expect(ollama.asked.at(-1)?.body.messages.at(-1).content).toContain('- Who writes?: Clients')
    await main.click('workflows.looks-good-build-it')

    await page.getByText('open each highlighted step, and save it').waitFor()
    // Pressed too early on purpose: with steps still highlighted, the app answers with what to do
    // first.
    await main.click('workflows.run-now')
    await page.getByText('Open each highlighted step and save it. Then press SAVE WORKFLOW').waitFor()
    for (const name of planned.steps.map(each => each.name)) {
      await page.locator('.react-flow__node', { hasText: name }).first().click()
      // Without exact, Playwright matches part of a name in any case, so a button called SAVE
      // WORKFLOW in the same panel would fit as well.
      await page.locator('aside').getByRole('button', { name: 'Save', exact: true }).click()
    }
    // The settings of the last step are still open.
    await main.click('workflows.save-workflow')
    for (const past of ['not yet active', 'still a draft']) {
      await page.getByText(past).waitFor({ state: 'detached' })
    }
    for (const branch of ['Complaint', 'Order']) {
      // Meant for the decision, which is the first step to ask the model. The steps after it get
      // the standing answer, their own instruction.
      ollama.next(branch)
      await main.click('workflows.run-now')
      await page.getByText('Completed.').waitFor()
    }
    // Joins the step numbers of each run, in the order in which the runs began. Complaint gives
    // 124 and Order gives 134: the branch not taken leaves no task at all, not even a skipped one.
    const runs = home.query(
      "SELECT group_concat(workflow_step_order, '') AS steps FROM tasks GROUP BY workflow_run_id ORDER BY min(rowid)",
    )
    expect(runs.map(({ steps }) => steps)).toEqual(['124', '134'])
  },
)

/**
 * Each entry holds the text that marks the state, the answers that lead there and the controls to
 * press after Generate. An answer that ends in silence keeps its stage from finishing, so the
 * state stands still for the pictures. States of the draft need the extra press, since nothing is
 * built before the plan is accepted. The last entry gives Sort to Otto where the plan has Juno,
 * and lacks the other three steps.
 */
const STATES: readonly (readonly [seen: string, says: Says, ...presses: string[]])[] = [
  ['✦ Expanding description…', { expanded: { ending: 'silence' } }],
  ['✦ Checking for gaps…', { check: { ending: 'silence' } }],
  ['A few quick questions', { questions: ['Who writes?'] }],
  ['✦ Planning your workflow…', { plan: { ending: 'silence' } }],
  ['Error: The model answered twice', { plan: 'First I would sort them.' }],
  ['Review Plan', {}],
  ['✦ Building workflow draft…', { draft: { ending: 'silence' } }, 'workflows.looks-good-build-it'],
  [
    'differs from approved plan',
    { draft: JSON.stringify({ ...drafted, steps: [step('Sort', 'Otto')] }) },
    'workflows.looks-good-build-it',
  ],
]

story('the generator can be left in every state, and no word is lost', async ({ start, home }) => {
  const app = await start({ addresses, home })
  await hire(await app.window(), { Juno: 'autonomous', Otto: 'autonomous' })
  const main = await app.window()
  const { page } = main
  const dialog = page.getByRole('dialog')
  await main.show('workflows')
  await main.click(OPENER)
  await page.keyboard.type('Answer enquiries')
  // Every round starts and ends with the dialog open and the same description in it, so the states
  // don't depend on their order.
  for (const [seen, says, ...presses] of STATES) {
    answerWith(says)
    await main.click('workflows.generate')
    for (const id of presses) await main.click(id)
    await dialog.getByText(seen).waitFor()
    await pictures(main, seen)
    await page.keyboard.press('Escape')
    await dialog.waitFor({ state: 'detached' })
    const last = ollama.asked.at(-1)
    // In these three states the model has not finished its answer when the dialog closes. The mark
    // on the request comes some time after that, hence the poll.
    if (/Checking|Planning|Building/.test(seen)) await expect.poll(() => last?.leftAt).toBeDefined()
    await main.click(OPENER)
    expect(await main.read('workflows.gen-description')).toBe('Answer enquiries')
  }
  // Eight states were left, two of them after the plan was accepted, and none has created a
  // workflow.
  expect(await page.evaluate(() => window.tavik.workflows.list())).toEqual([])

  await page.keyboard.type(' politely')
  // The dialog is still open and nothing has been confirmed, so the added word survives only if it
  // is stored while the user types.
  await app.kill()
  const again = await (await start({ addresses, home })).window()
  await again.show('workflows')
  await again.click(OPENER)
  await expect.poll(() => again.read('workflows.gen-description')).toBe('Answer enquiries politely')
  // Unlike Escape, Cancel empties the description, but the old one can still be fetched back.
  await again.click('workflows.cancel-3')
  await again.click(OPENER)
  expect(await again.read('workflows.gen-description')).toBe('')
  await again.click('workflows.earlier-description')
  expect(await again.read('workflows.gen-description')).toBe('Answer enquiries politely')
})

story('a draft is enhanced only by an answer that can be used', async ({ app }) => {
  await hire(await app.window(), { Juno: 'autonomous', Otto: 'autonomous' })
  await (await app.window()).page.evaluate(async () => {
    const { workflows } = window.tavik
    const workflow = await workflows.create({
      name: 'Enquiries from clients of the last three years',
      status: 'draft',
    })
    const basis = {
      workflowId: workflow?.id ?? '',
      agentId: '',
      instructionTemplate: 'Answer',
      outputType: 'Text',
    } as const
    await workflows.addStep({ ...basis, name: 'Answer everybody', stepOrder: 1 })
  })
  const main = await app.window()
  const { page } = main
  const dialog = page.getByRole('dialog')
  // A function, so that the steps can be counted anew on each poll. The selector takes action and
  // decision nodes and passes over other kinds on the canvas.
  const steps = () => page.locator('.react-flow__node-action, .react-flow__node-decision').allInnerTexts()
  await main.show('workflows')
  await page.getByText('Enquiries from clients').click()
  await main.click('workflows.enhance')
  await main.type('workflows.gen-description', 'Apologise to those who complain')
  // The first two arrive whole but can't be parsed: one is prose, the other is JSON cut off inside
  // its first step. The third is the same fragment on a connection that breaks, so the message
  // names the vendor instead.
  const unusable: readonly (readonly [Script, string])[] = [
    ['I would apologise first.', 'The model answered twice'],
    [DRAFT.slice(0, 90), 'The model answered twice'],
    [{ text: DRAFT.slice(0, 90), ending: 'break' }, 'Ollama'],
  ]
  for (const [draft, sentence] of unusable) {
    answerWith({ draft })
    await main.click('workflows.generate')
    await main.click('workflows.looks-good-build-it')
    await dialog.getByText(sentence).waitFor()
    await main.click('workflows.try-again')
    expect(await main.read('workflows.gen-description')).toBe('Apologise to those who complain')
    // The single step made above must still be there, since a draft's steps are replaced only once
    // a usable answer has come.
    expect(await steps()).toHaveLength(1)
  }
  answerWith({})
  await main.click('workflows.generate')
  await dialog.getByText('take the place of the draft’s steps').waitFor()
  await main.click('workflows.looks-good-build-it')
  await dialog.waitFor({ state: 'detached' })
  await expect.poll(steps).toHaveLength(4)
  // The four new steps leave the name and the status as they were. Only the source tells that the
  // workflow was enhanced.
  expect(await page.evaluate(() => window.tavik.workflows.list())).toMatchObject([
    { name: 'Enquiries from clients of the last three years', source: 'enhanced', status: 'draft' },
  ])
})

story(
  'a new version of what starts with new mails says that its trigger has to be chosen',
  async ({ app }) => {
    await hire(await app.window(), { Juno: 'autonomous', Otto: 'autonomous' })
    const main = await app.window()
    const { page } = main
    await page.evaluate(async () => {
      const { workflows } = window.tavik
      // Active and started by an event, while the model's draft has a manual trigger. So the
      // result is a separate draft beside the active workflow, and its trigger is left to the
      // user.
      const names = { name: 'Mails of clients', status: 'active', triggerType: 'external_event' } as const
      const workflow = await workflows.create(names)
      const basis = { agentId: '', instructionTemplate: 'Answer', outputType: 'Text', stepOrder: 1 } as const
      await workflows.addStep({ ...basis, workflowId: workflow?.id ?? '', name: 'Answer' })
      await workflows.create({ name: 'Another' })
    })
    await main.show('workflows')
    await page.getByText('Mails of clients').click()
    await main.click('workflows.enhance')
    await main.type('workflows.gen-description', 'Apologise to those who complain')
    answerWith({})
    await main.click('workflows.generate')
    await main.click('workflows.looks-good-build-it')
    await page.getByRole('dialog').getByText('choose that in its trigger').waitFor()
    await pictures(main, 'trigger left')
    await main.click('workflows.proceed-anyway')
    await page.locator('section').getByText('choose that in its trigger').waitFor()
    await page.getByText('goes on starting by itself until you delete it').waitFor()
    await pictures(main, 'draft of a new version')

    // The steps were arranged once. After that, they stay where the user puts them.
    const id = app.home.query("SELECT id FROM workflow_steps WHERE name = 'Note' ORDER BY rowid DESC")[0]?.id
    const place = () => main.read(`canvas.node.${id}`)
    await main.invoke(`canvas.node.${id}`, { move: { x: 700, y: 40 } })
    await expect.poll(place).toMatchObject({ x: 700, y: 40 })
    await page.getByText('Another').click()
    await page.getByText('Mails of clients').first().click()
    await main.waitForControl(`canvas.node.${id}`)
    // Gives a second arrangement time to happen. Checked at once, the position could still be
    // right just before the steps were moved.
    await page.waitForTimeout(500)
    expect(await place()).toMatchObject({ x: 700, y: 40 })
  },
)

story('the chief starts the generator for its user, whose own words stay to be had', async ({ start }) => {
  const app = await start({ addresses })
  await hire(await app.window(), { Juno: 'autonomous' })
  const main = await app.window()
  const { page } = main
  await meetKaelo(main)
  await main.show('workflows')
  await main.click(OPENER)
  await page.keyboard.type('Half a thought')
  await page.keyboard.press('Escape')
  answerWith({ questions: ['Who writes?'] })
  // Taken by the chief's own request. The generator that it starts then gets the answers set just
  // above.
  ollama.next(action('workflow.generate', { description: 'Answer enquiries' }))
  await say(main, 'Build me something that answers enquiries')
  // Waits for the button to come before waiting for it to go. Otherwise the second wait could pass
  // before the chief has begun.
  await main.waitForControl('chief.stop')
  await main.control('chief.stop').waitFor({ state: 'detached' })
  await page.getByText('Who writes?').click()
  await page.keyboard.press('Enter')
  await page.getByText('Review Plan').waitFor()
  // The chief may start the generator, but a plan that nobody has accepted creates nothing.
  expect(await page.evaluate(() => window.tavik.workflows.list())).toEqual([])
  await main.click('workflows.not-right')
  expect(await main.read('workflows.gen-description')).toBe('Answer enquiries')
  await main.click('workflows.earlier-description')
  expect(await main.read('workflows.gen-description')).toBe('Half a thought')
  await main.click('workflows.close-generator')

  ollama.next(action('workflow.generate', { description: 'Answer complaints' }))
  // From here on every request after the chief's is refused, so the generator fails at its first
  // stage and the chat has to say so.
  ollama.always({ status: 400, text: 'Not today.' })
  await say(main, 'And one that answers complaints')
  await talk(main)
    .getByText(/– failed|couldn’t begin/)
    .waitFor()
  await main.waitForControl('workflows.try-again')
})
