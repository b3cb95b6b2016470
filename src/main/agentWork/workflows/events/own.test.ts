/*
 * Checks that a workflow which acts in the service it watches isn't started again by what it has
 * made itself, while similar things from elsewhere still start it. The usual path is: `watch()`
 * sets up a workflow with one action step, `vendors.ollama.always()` fixes the model's answer,
 * something new is put into a calendar, sheet, inbox or shop, `look()` polls, and the runs are
 * counted. New things have to come after `watch()`, since what a list holds when its watch begins
 * starts nothing. The shop's orders, the mails and the hooks `meanwhile` and `told` outlive a
 * test, so tests that depend on them set or empty them first.
 */
import { google, microsoft, vendors } from '../../../../../test/outside.ts'
import '../../../frame/storage/testing.ts'

import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../../../test/request.ts'
import { Refusal } from '../../../../../test/services/googleFiles.ts'
import { startMcp } from '../../../../../test/services/mcp.ts'
import type { ConnectorTriggerConfig, PlatformStepConfig } from '../../../../contract/index.ts'
import { db, DEFAULT_WS_ID as workspaceId } from '../../../frame/storage/index.ts'
import { setProviders } from '../../../models/asking/testing.ts'
import { createAgent } from '../../../records/agents/index.ts'
import { setTrustMode } from '../../../records/trust/index.ts'
import { registerConnectionHandlers } from '../../../services/connections/index.ts'
import { registerWorkflowHandlers } from '../channels.ts'
import { liveRuns } from '../runs/live.ts'
import { listWorkflowRuns } from '../store/runs.ts'
import { addWorkflowStep } from '../store/steps.ts'
import { createWorkflow } from '../store/workflows.ts'
import { doubtfulStarts } from './own.ts'

/**
 * Everything the shop lists. Tests empty it by `length = 0` and never replace it, because the
 * tools below hold this very array.
 */
const orders: object[] = []
/** What happens while the shop still works at an order. */
let meanwhile: () => unknown = () => {}
/**
 * The number of the last bill. The first one made is 205, which the second order of the test with
 * 204, 205 and 206 also has.
 */
let last = 204
/**
 * Counted up before it is told, so the first invoice gets 2, the number of the second order. Tests
 * that need this collision set it back to 1.
 */
let invoices = 1
/** What the shop answers when it has made something. */
let told: unknown
/**
 * The tools differ in how much a run can learn about what it has made: an id, an empty answer, a
 * fault, or an answer that comes only after a look has already found the entry.
 */
const shop = await startMcp([
  { name: 'list_orders', readOnly: true, run: () => ({ structuredContent: { items: orders } }) },
  { name: 'add_order', run: () => ({ structuredContent: { id: orders.push({ id: orders.length + 1 }) } }) },
  {
    name: 'add_quietly',
    // Adds an order but answers nothing about it, so only the title in the input can link the
    // entry to the run.
    run({ title }) {
      orders.push({ id: orders.length + 1, title })
      return {}
    },
  },
  { name: 'update_order', destructive: false, run: () => ({}) },
  { name: 'add_invoice', destructive: false, run: () => ({ structuredContent: { id: ++invoices } }) },
  { name: 'add_task', destructive: false, run: () => ({}) },
  {
    name: 'make',
    destructive: false,
    // Adds nothing to the list. The test puts the entry there itself, at a time and with an id of
    // its choice. A string is answered as text, anything else as structured content.
    run: () =>
      typeof told === 'string' ? { content: [{ type: 'text', text: told }] } : { structuredContent: told },
  },
  {
    name: 'create_or_update_order',
    destructive: false,
    run({ title }) {
      orders.push({ id: orders.length + 1, title })
      return {}
    },
  },
  {
    name: 'break_down',
    destructive: false,
    // The order is stored before the fault is answered, so a call that counts as failed has still
    // made something.
    run({ title }) {
      orders.push({ id: orders.length + 1, title })
      return { isError: true, content: [{ type: 'text', text: 'Internal error' }] }
    },
  },
  {
    name: 'take_long',
    destructive: false,
    // The order is listed before `meanwhile` is awaited. Whatever happens there finds the entry
    // while the run has no answer yet.
    async run({ title }) {
      orders.push({ id: orders.length + 1, title })
      await meanwhile()
      return {}
    },
  },
  {
    name: 'mail',
    destructive: false,
    // The id told here is never the one under which the mail arrives, since `arrive` numbers the
    // inbox by itself as `a0`, `a1` and so on.
    async run() {
      await meanwhile()
      return { structuredContent: { id: 'sent-7f3a' } }
    },
  },
  {
    name: 'place_order',
    destructive: false,
    run({ title }) {
      orders.push({ id: orders.length + 1, title })
      return {}
    },
  },
])
const books = await startMcp([{ name: 'add_bill', run: () => ({ structuredContent: { id: ++last } }) }])
// Has to come before the first `connect`, which already asks over these channels while the module
// loads.
registerConnectionHandlers()
registerWorkflowHandlers()
afterAll(vendors.stop)

/**
 * Connects an account and gives its id, or an empty string if that was refused. Whether there is a
 * server's address decides between the two kinds of sign-in: with one, no token is handed over;
 * without one, the token is valid for an hour.
 */
async function connect(
  platformId: string,
  accessToken: string,
  mcpServerUrl?: string,
  userEmail = 'ann@example.org',
) {
  const names = { platformId, platformName: platformId, platformIcon: '', alias: 'Mine' }
  const added = await request(
    'platform:add',
    {
      workspaceId,
      category: 'productivity',
      authType: mcpServerUrl ? 'mcp' : 'oauth2',
      mcpServerUrl,
      ...names,
    },
    undefined,
    mcpServerUrl
      ? {}
      : {
          accessToken,
          userEmail,
          expiresAt: new Date(Date.now() + 3_600_000).toISOString(),
        },
  )
  return added.success ? added.credential.id : ''
}
/**
 * Made once for all tests. `beforeEach` deletes only workflows, so these connections stay.
 */
const atGoogle = await connect('google_workspace', google.issue(['drive', 'calendar']))
const atMicrosoft = await connect('microsoft_365', microsoft.issue([]))

/** A workflow with one step that acts where it watches. Nobody is asked about that. */
async function watch(
  accountId: string,
  config: ConnectorTriggerConfig,
  stepConfig: PlatformStepConfig & { readonly platformId: string; readonly capabilityId: string },
) {
  const { id: agentId } = createAgent({ workspaceId, name: 'Mira', icon: '', color: '' })
  // Together with the row in `spared_actions` below, this lets the step act without a question
  // that nobody here would answer.
  setTrustMode(agentId, 'autonomous')
  const { id: workflowId } = createWorkflow({ name: 'Watch' })
  const step = { workflowId, agentId, stepOrder: 1, instructionTemplate: 'Add it' }
  addWorkflowStep({
    ...step,
    outputType: 'PlatformAction',
    stepConfig: { platformCredentialId: accountId, ...stepConfig },
  })
  // Without an account of its own, the step acts in the watched one. The default here has to agree
  // with the order of the spread in `stepConfig` above, or the permission would be stored for
  // another account than the one used.
  const { platformId, capabilityId: name, platformCredentialId = accountId } = stepConfig
  db.run(
    'INSERT OR IGNORE INTO spared_actions (id, credential_id, platform_id, action, called, spared_at, in_workflows) VALUES (?, ?, ?, ?, ?, ?, 1)',
    [...[randomUUID(), platformCredentialId, platformId, name, name, new Date().toISOString()]],
  )
  expect(await request('workflow:setExternalTrigger', workflowId, accountId, config)).toMatchObject({
    ok: true,
  })
  // Reads the runs anew at each call. A remark takes the place of the status, so a run that was
  // stopped or failed shows its reason in the comparison.
  return () => listWorkflowRuns(workflowId, 100).map(({ status, remark }) => remark ?? status)
}

/** Looks at the services several times, as often as the model takes for a round. */
async function look() {
  // One look isn't enough: what a run adds can only be found by the look after it. With four, a
  // workflow that starts itself would show more runs than expected.
  for (let time = 0; time < 4; time++) {
    expect(await request('workflow:pollNow')).toEqual({ ok: true })
    // The next look may only begin once the runs of this one have ended, so that what they made is
    // there to be found.
    await vi.waitFor(() => expect(liveRuns.size).toBe(0), 20_000)
  }
}

/**
 * The model's answer as text: which tool it calls, and with what.
 */
const taking = (tool: string, input: object) => JSON.stringify({ tool, input })

// Workflows go first of all, since those of an earlier test would otherwise react to the same
// lists. Mails, sheets and orders aren't touched here.
beforeEach(() => {
  db.exec('DELETE FROM workflows')
  google.events.clear()
  setProviders({ vendor: 'ollama', baseUrl: vendors.ollama.baseUrl })
})

const CALENDAR = {
  capabilitySource: 'rest',
  productId: 'google_calendar',
  capabilityName: 'events.list',
} as const
const INSERTING = { platformId: 'google_calendar', capabilityId: 'events.insert' }
const SHEET = 'the-orders-of-the-shop-2026'
const time = { dateTime: '2027-01-05T09:00:00Z' }
const date = (summary: string) => ({ summary, start: time, end: { dateTime: '2027-01-05T10:00:00Z' } })

// Four looks leave room for more than two runs each. That there are no more shows that what is
// added in the second round, which goes back to both workflows, starts neither.
test('what workflows add to the calendar that they watch starts each of them once', async () => {
  const [way, back] = [await watch(atGoogle, CALENDAR, INSERTING), await watch(atGoogle, CALENDAR, INSERTING)]
  vendors.ollama.always(taking('events.insert', date('The way there')))
  google.events.set('dentist', { ...date('Dentist'), created: new Date().toISOString() })
  await look()
  // Each of them starts with the dentist, and with what the other has added for that.
  expect([way(), back()]).toEqual([
    ['completed', 'completed'],
    ['completed', 'completed'],
  ])
})

/** A workflow that adds the tax, as written here, to the sheet whose new rows start it. */
async function watchOrders(tax: number | string) {
  // The sheet is set up anew before `watch` is called, so its heading is already known when the
  // watch begins.
  google.files.set(SHEET, { name: 'Orders' })
  google.spreadsheets.set(SHEET, { Orders: [['What', 'Price']] })
  const runs = await watch(
    atGoogle,
    { triggerType: 'sheets_row_added', spreadsheetId: SHEET },
    { platformId: 'google_sheets', capabilityId: 'spreadsheets.values.append' },
  )
  // The answer is the same for whatever row starts the run, so a workflow that took its own row
  // for a new one would go on adding.
  vendors.ollama.always(
    taking('spreadsheets.values.append', { spreadsheetId: SHEET, values: [['VAT', tax]] }),
  )
  // Fetches the rows at each call, because adding one can put another array in the place of the
  // old one.
  return { runs, rows: () => google.spreadsheets.get(SHEET)?.Orders ?? [] }
}

test('a row that a workflow adds to its own sheet starts nothing; the same one typed by somebody does', async () => {
  const { runs, rows } = await watchOrders(1.9)
  rows().push(['Lamp', '10'])
  await look()
  // Three rows are the heading, the lamp and its tax.
  expect([runs(), rows().length]).toEqual([['completed'], 3])
  // Equal in content to the row the run has added. The typed row makes four and the tax added for
  // it five, so content alone must not decide what is the workflow's own.
  rows().push(['VAT', '1.9'])
  await look()
  expect([runs().length, rows().length]).toEqual([2, 5])
})

test('a row that a workflow writes beside a box starts nothing, nor does one that it puts in where a total stands', async () => {
  const { runs, rows } = await watchOrders(1.9)
  rows().push(['Lamp', '10', 'x'], ['', '', false], ['', '', false], ['', '', false])
  await look()
  // The tax fills the first row that has only a box, at index 2. The count stays at five: the
  // heading, the lamp and three rows with boxes.
  expect([runs().length, rows()[2], rows().length]).toEqual([1, ['VAT', '1.9', false], 5])
  rows().push(['Sum', { formula: '=SUM(B2:B5)' }])
  await look()
  // The sum makes six rows and the second tax seven, while the next row with only a box, at index
  // 3, stays empty.
  expect([runs().length, rows()[3], rows().length]).toEqual([2, ['', '', false], 7])
})

test('a row that a workflow adds is its own, even if a formula in it changes', async () => {
  const { runs, rows } = await watchOrders('Loading…')
  rows().push(['Lamp', '10'])
  // Looks are made one by one here instead of by `look`, since the cell has to change between
  // them.
  for (let time = 0; time < 3; time++) {
    await request('workflow:pollNow')
    await vi.waitFor(() => expect(liveRuns.size).toBe(0), 20_000)
    // Changes the second cell of the last row in place, as a formula would that has finished
    // loading. The row remains the one the run has added, though its content no longer matches
    // what was written.
    rows().at(-1)?.splice(1, 1, `${time}`)
  }
  expect([runs(), rows().length]).toEqual([['completed'], 3])
})

test('two workflows that write into each other’s sheets end after a round', async () => {
  const [orders, bills] = [SHEET, `${SHEET}-bills`]
  for (const id of [orders, bills]) {
    google.files.set(id, { name: id })
    google.spreadsheets.set(id, { First: [['What']] })
  }
  const adding = { platformId: 'google_sheets', capabilityId: 'spreadsheets.values.append' }
  // The first sheet is the one watched, the second the one written to.
  const from = (spreadsheetId: string, targetResourceId: string) =>
    watch(atGoogle, { triggerType: 'sheets_row_added', spreadsheetId }, { ...adding, targetResourceId })
  const [billing, ordering] = [await from(orders, bills), await from(bills, orders)]
  // The model names the sheet of orders for both workflows. `ordering` can only run if the step's
  // `targetResourceId` prevails, for otherwise no row would ever reach the bills.
  vendors.ollama.always(taking('spreadsheets.values.append', { spreadsheetId: orders, values: [['Lamp']] }))
  google.spreadsheets.get(orders)?.First?.push(['Lamp'])
  await look()
  await look()
  // The lamp starts `billing`, its bill starts `ordering`, and the order written by that one
  // closes the circle without starting `billing` again.
  expect([billing(), ordering()]).toEqual([['completed'], ['completed']])
})

test('a summary that a workflow mails to its user isn’t summed up in turn', async () => {
  const runs = await watch(
    atMicrosoft,
    { capabilitySource: 'rest', productId: 'microsoft_365', capabilityName: 'me.messages.list' },
    { platformId: 'microsoft_365', capabilityId: 'me.sendMail' },
  )
  const ann = { emailAddress: { address: 'Ann@example.org' } }
  const message = { subject: 'Summary', body: { content: 'An order' }, toRecipients: [ann] }
  // The mail is in the inbox even before the action is carried out, so a look can meet it at any
  // moment of the run. Sender and recipient are the user, in a different case from the address of
  // the account.
  vendors.ollama.always(() => {
    const received = { from: ann, receivedDateTime: new Date().toISOString() }
    microsoft.mails.push({ id: `sent${microsoft.mails.length}`, ...message, ...received })
    return taking('me.sendMail', { message })
  })
  microsoft.mails.push({ id: 'order', subject: 'Order', receivedDateTime: new Date().toISOString() })
  await look()
  expect(runs()).toEqual(['completed'])
})

const atGmail = await connect(
  'google_workspace',
  google.issue(['https://mail.google.com/']),
  undefined,
  'ann@shop.example',
)
/**
 * `From` and `Subject` are capitalized because the parameters' names become the names of the
 * headers. The time of arrival is in milliseconds, as text.
 */
const arrive = (From: string, Subject: string) =>
  google.mails.push({
    id: `a${google.mails.length}`,
    internalDate: String(Date.now()),
    payload: {
      headers: Object.entries({ From, To: 'ann@shop.example', Subject }).map(([name, value]) => ({
        name,
        value,
      })),
    },
    snippet: 'A lamp',
  })

test('nor is one that it sends from another account, while a customer’s with the same subject is', async () => {
  const sending = {
    platformId: 'microsoft_365',
    platformCredentialId: atMicrosoft,
    capabilityId: 'me.sendMail',
  }
  const runs = await watch(atGmail, {}, sending)
  // The sent subject ends in a space and the sender arrives with a name and a capital letter. The
  // mail has to be recognized in spite of both.
  vendors.ollama.always(() => {
    arrive('Ann <Ann@example.org>', 'Summary')
    const toRecipients = [{ emailAddress: { address: 'ann@shop.example' } }]
    return taking('me.sendMail', {
      message: { subject: 'Summary ', body: { content: 'A lamp' }, toRecipients },
    })
  })
  arrive('Bob <bob@example.org>', 'Order')
  await look()
  expect(runs()).toEqual(['completed'])
  arrive('Eve <eve@example.org>', 'Summary')
  await look()
  // The customer's mail brings the second run, during which another summary of the workflow's own
  // arrives and adds none.
  expect(runs()).toEqual(['completed', 'completed'])

  // The user sends receipts from their telephone, each of which goes to somebody else.
  const message = { subject: 'Scan', toRecipients: [{ emailAddress: { address: 'tax@example.org' } }] }
  vendors.ollama.always(taking('me.sendMail', { message }))
  for (let scan = 0; scan < 2; scan++) {
    arrive('ann@example.org', 'Scan')
    await look()
  }
  // Two runs from before and one for each scan. Sender and subject match what the workflow sends,
  // but the recipient doesn't.
  expect(runs()).toHaveLength(4)
})

test('a mail from the user’s own website starts its run, though one with that subject was sent to them before', async () => {
  // The first look at an inbox goes back a few minutes (`FIRST_MS`), so mail from the test before
  // would start runs here.
  google.mails.length = 0
  const sending = {
    platformId: 'microsoft_365',
    platformCredentialId: atMicrosoft,
    capabilityId: 'me.sendMail',
  }
  const runs = await watch(atGmail, {}, sending)
  const toRecipients = [{ emailAddress: { address: 'ann@shop.example' } }]
  vendors.ollama.always(taking('me.sendMail', { message: { subject: 'Contact form', toRecipients } }))
  for (const count of [1, 2]) {
    arrive('ann@example.org', 'Contact form')
    await look()
    expect(runs()).toHaveLength(count)
    // Puts the note of the sent mail an hour back. The second mail has the same sender, recipient
    // and subject, so only the time that has passed tells it from the one sent.
    db.run("UPDATE connector_seen_events SET seen_at = ? WHERE event_id LIKE 'sent: %'", [
      new Date(Date.now() - 3_600_000).toISOString(),
    ])
  }
})

test('nor is one that a server sends, which tells an id of its own and answers after the mail has arrived', async () => {
  google.mails.length = 0
  shop.now.admits = 'anybody'
  const atShop = await connect('custom_mcp', '', shop.address)
  const mailing = { platformId: 'custom_mcp', platformCredentialId: atShop, capabilityId: 'mail' }
  const runs = await watch(atGmail, {}, mailing)
  // The look is started but not awaited: it waits in `untilChangesAreReported` for the tool, which
  // in turn waits for this function. The pause gives it time to find the mail before the tool
  // tells its id.
  meanwhile = async () => {
    arrive('Ann <Ann@example.org>', 'Report')
    void request('workflow:pollNow')
    await sleep(200)
  }
  vendors.ollama.always(taking('mail', { to: 'ann@shop.example', subject: 'Report' }))
  arrive('Bob <bob@example.org>', 'Order')
  await look()
  expect(runs()).toEqual(['completed'])
})

test('an order that a workflow adds starts nothing; one whose number a bill has elsewhere does', async () => {
  for (const server of [shop, books]) server.now.admits = 'anybody'
  const [atShop, atBooks] = [
    await connect('custom_mcp', '', shop.address),
    await connect('custom_mcp', '', books.address),
  ]
  const listing = { capabilitySource: 'mcp', capabilityName: 'list_orders' } as const
  const acting = { platformId: 'custom_mcp', platformCredentialId: atBooks, capabilityId: 'add_bill' }
  const billing = await watch(atShop, listing, acting)
  vendors.ollama.always(taking('add_bill', { customer: 'Ann' }))
  // Order 204 leads to bill 205, order 205 to bill 206 and order 206 to bill 207. The second and
  // third order thus have the number of a bill just made, but in another account.
  for (const id of [204, 205, 206]) {
    orders.push({ id })
    await look()
  }
  expect(billing()).toHaveLength(3)

  // Only the first tool tells what it has made, and not every name says that something is new.
  for (const capabilityId of ['add_order', 'add_quietly', 'place_order', 'create_or_update_order']) {
    // The workflow of the round before watches the same list and would add orders of its own.
    db.exec('DELETE FROM workflows')
    orders.length = 0
    const adding = await watch(atShop, listing, { platformId: 'custom_mcp', capabilityId })
    vendors.ollama.always(taking(capabilityId, { title: 'The way there', after: 1 }))
    orders.push({ id: 1, title: 'Lamp' })
    await look()
    // One run, and two orders: the lamp and the one added for it. A workflow that took its own for
    // new would exceed both within four looks.
    expect([adding().length, orders.length]).toEqual([1, 2])
  }
})

test('an enquiry with the same title as one that was just changed starts its run, too', async () => {
  orders.length = 0
  shop.now.admits = 'anybody'
  const atShop = await connect('custom_mcp', '', shop.address)
  const listing = { capabilitySource: 'mcp', capabilityName: 'list_orders' } as const
  const sorting = await watch(atShop, listing, { platformId: 'custom_mcp', capabilityId: 'update_order' })
  for (const id of [1, 2]) {
    // Set anew in each round, since the input names the order. By the second round the title is
    // known from a change, which makes nothing new and so must not count against the order.
    vendors.ollama.always(taking('update_order', { id, title: 'Contact form', label: 'new' }))
    orders.push({ id, title: 'Contact form' })
    await look()
  }
  expect(sorting()).toEqual(['completed', 'completed'])
})

/**
 * The keys are copied first, because runs leave the map as they end.
 */
const cancelRuns = () => Promise.all([...liveRuns.keys()].map(id => request('workflow:cancelRun', id)))

// The third value happens inside the tool, through `meanwhile`. `break_down` never calls that, so
// its case needs nothing there. Cancelling is awaited, while the look is only started.
test.each<[string, string, () => unknown]>([
  ['answers with a fault', 'break_down', () => {}],
  ['is still at work as its run is stopped', 'take_long', cancelRuns],
  ['is still at work as it is looked at', 'take_long', () => void request('workflow:pollNow')],
])(
  'an order starts nothing of its own where its server makes it and %s',
  async (_case, capabilityId, happens) => {
    orders.length = 0
    shop.now.admits = 'anybody'
    const atShop = await connect('custom_mcp', '', shop.address)
    const listing = { capabilitySource: 'mcp', capabilityName: 'list_orders' } as const
    const runs = await watch(atShop, listing, { platformId: 'custom_mcp', capabilityId })
    vendors.ollama.always(taking(capabilityId, { title: 'The way there' }))
    meanwhile = async () => {
      await happens()
      await sleep(200)
    }
    orders.push({ id: 1, title: 'Lamp' })
    await look()
    expect([runs().length, orders.length]).toEqual([1, 2])
  },
)

test.each<[string, () => unknown]>([
  [
    'answers with a fault',
    () => {
      throw new Refusal(503, 'Backend Error')
    },
  ],
  ['answers after its run was stopped', cancelRuns],
])('a date starts nothing of its own where Google adds it and %s', async (_case, happens) => {
  const runs = await watch(atGoogle, CALENDAR, INSERTING)
  vendors.ollama.always(taking('events.insert', date('The way there')))
  // Put in before `set` is replaced, so that only the date added by the run meets what `happens`
  // does.
  google.events.set('dentist', { ...date('Dentist'), created: new Date().toISOString() })
  // The method is taken before the spy replaces it and called on the same map. Looked up inside
  // the spy, it would call itself without end.
  const { set } = google.events
  vi.spyOn(google.events, 'set').mockImplementation((id, event) => {
    // Stored first, then the fault or the end of the run: the date exists although the run has no
    // good answer about it.
    set.call(google.events, id, event)
    happens()
    return google.events
  })
  await look()
  // Without this, dates added in later tests would meet the same fault.
  vi.restoreAllMocks()
  expect([runs().length, google.events.size]).toEqual([1, 2])
})

test('a row starts nothing of its own where Google adds it and answers with a fault', async () => {
  let rows: unknown[][] = [['What', 'Price']]
  google.files.set(SHEET, { name: 'Orders' })
  google.spreadsheets.set(SHEET, {
    get Orders() {
      return rows
    },
    // Keeps the new rows before it throws, so the row stands in the sheet while the answer says
    // that it failed. The lamp below is pushed into the array itself and doesn't pass through
    // here.
    set Orders(now) {
      rows = now
      throw new Refusal(503, 'Backend Error')
    },
  } as never)
  const runs = await watch(
    atGoogle,
    { triggerType: 'sheets_row_added', spreadsheetId: SHEET },
    { platformId: 'google_sheets', capabilityId: 'spreadsheets.values.append' },
  )
  vendors.ollama.always(
    taking('spreadsheets.values.append', { spreadsheetId: SHEET, values: [['VAT', 1.9]] }),
  )
  rows.push(['Lamp', '10'])
  await look()
  expect([runs().length, rows.length]).toEqual([1, 3])
})

test.each([
  ['an invoice was given its number', 'add_invoice', { customer: 'Ann' }],
  ['a task was given its title', 'add_task', { title: 'Contact form' }],
])('an order starts its run, though shortly before %s in the same shop', async (_case, tool, input) => {
  orders.length = 0
  invoices = 1
  shop.now.admits = 'anybody'
  const atShop = await connect('custom_mcp', '', shop.address)
  const listing = { capabilitySource: 'mcp', capabilityName: 'list_orders' } as const
  const runs = await watch(atShop, listing, { platformId: 'custom_mcp', capabilityId: tool })
  vendors.ollama.always(taking(tool, input))
  // With invoices, order 1 leads to invoice 2, order 2 to invoice 3 and order 3 to invoice 4. With
  // tasks, the title is the same each time. Either way, the next order looks like what was made
  // just before it.
  for (const id of [1, 2, 3]) {
    orders.push({ id, title: 'Contact form' })
    await look()
  }
  expect(runs()).toHaveLength(3)
})

test('of what only has a number or a title, a run knows its own by when it was created', async () => {
  orders.length = 0
  invoices = 1
  shop.now.admits = 'anybody'
  const atShop = await connect('custom_mcp', '', shop.address)
  const listing = { capabilitySource: 'mcp', capabilityName: 'list_orders' } as const
  const runs = await watch(atShop, listing, { platformId: 'custom_mcp', capabilityId: 'add_invoice' })
  vendors.ollama.always(taking('add_invoice', { customer: 'Ann' }))
  // Taken before the run, so it lies shortly before the time at which invoice 2 is noted. Order 2,
  // which carries the same time, therefore passes as made by the run.
  const created_at = new Date()
  orders.push({ id: 1, created_at })
  await look()
  // The shop lists what the run has added only now.
  orders.push({ id: 2, created_at })
  await look()
  expect(runs()).toHaveLength(1)

  // The application was closed just after a run, and this has come over night.
  db.exec("UPDATE connector_watches SET checked_at = datetime('now', '-13 hours') || 'Z'")
  // Noted 12 hours ago and last looked at 13 hours ago: the note is newer than the look, so up to
  // `MARGIN_MS` would be granted. The order was created 12 hours after the note, far beyond that.
  db.exec(
    "UPDATE connector_seen_events SET event_id = 'made: 3', seen_at = datetime('now', '-12 hours') || 'Z' WHERE event_id = 'made: 2'",
  )
  orders.push({ id: 3, created_at: new Date() })
  await look()
  expect(runs()).toHaveLength(2)

  // An hour after the invoice there is an order of its number. Without its zone, its time reads as that of the invoice.
  db.exec("UPDATE connector_watches SET began_at = datetime('now', '-1 days') || 'Z'")
  // The watch is moved back a day because order 4 claims to be an hour old. At the end of the
  // list, an entry older than its watch counts as moved up and would start nothing.
  db.exec(
    "UPDATE connector_seen_events SET event_id = 'made: 4', seen_at = datetime('now', '-55 minutes') || 'Z' WHERE event_id = 'made: 3'",
  )
  // Swedish formatting gives a date and time without a zone. The order is 60 minutes old and the
  // invoice was noted 55 minutes ago.
  orders.push({ id: 4, created_at: new Date(Date.now() - 3_600_000).toLocaleString('sv') })
  await look()
  expect(runs()).toHaveLength(3)
})

const MINUTE = 60_000
const TITLE = 'The way there'

/** A workflow that has made something in the shop for an order, and was told this about it. */
async function making(answer: unknown, firstId: string | number) {
  orders.length = 0
  told = answer
  shop.now.admits = 'anybody'
  const atShop = await connect('custom_mcp', '', shop.address)
  const listing = { capabilitySource: 'mcp', capabilityName: 'list_orders' } as const
  const runs = await watch(atShop, listing, { platformId: 'custom_mcp', capabilityId: 'make' })
  vendors.ollama.always(taking('make', { title: TITLE }))
  // A single look, unlike `look`, since the outcome depends on whether an entry is found by the
  // very next look or a later one.
  const lookOnce = async () => {
    await request('workflow:pollNow')
    await vi.waitFor(() => expect(liveRuns.size).toBe(0), 20_000)
  }
  orders.push({ id: firstId, title: 'Lamp' })
  await lookOnce()
  expect(runs()).toEqual(['completed'])
  return { runs, lookOnce }
}

// `created` and `listed`: how many minutes later, after another look.
test.each([
  { is: 'its own', told: { id: 2 }, id: 2, title: 'Way' },
  { is: 'its own', told: 'Added it.', id: 2, title: TITLE },
  { is: 'its own', told: 'Created task #7.', id: 'f3a9', title: TITLE },
  { is: 'new', told: 'Created task #7.', id: 'f3a9', title: 'Contact form' },
  { is: 'new', told: { id: 7 }, id: 2, title: TITLE },
  { is: 'new', told: { id: 2 }, id: 2, title: 'Order', listed: 5 },
  { is: 'new', told: { id: 2 }, id: 2, title: 'Order', created: 5, zone: 'Z', listed: 5 },
  { is: 'its own', told: { id: 2 }, id: 2, title: 'Way', created: 0, zone: 'Z', listed: 300 },
  { is: 'new', told: { id: 2 }, id: 2, title: 'Order', created: -3, zone: '', listed: 300 },
  { is: 'new', told: { id: 2 }, id: 2, title: 'Order', created: -60, zone: 'Z', listed: 300 },
])('what a workflow finds after it has made something: $is, %j', async found => {
  // Without `zone` the entry gets no time at all. An empty `zone` gives it a time whose zone is
  // unknown.
  const { is, id, title, created = 0, zone, listed = 0 } = found
  const { runs, lookOnce } = await making(found.told, typeof id === 'number' ? 1 : 'a1c2')
  // What a run has made was there before the run has noted it, and services tell whole seconds.
  const born = new Date(Date.now() + created * MINUTE - 5000).toISOString().slice(0, 19)
  // This look moves `checkedAt` past the note of what was made. An entry without a time is the
  // run's own when the next look finds it, but new after this one, as a comparison with NaN fails.
  if (listed > 0) await lookOnce()
  // Only `Date` is replaced. Real timers have to go on, or the waiting in `lookOnce` would never
  // end.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + listed * MINUTE })
  // Put in front, as services do that list the newest first. Behind the known order, one created
  // 60 minutes before would count as moved up and not as new.
  orders.unshift({ id, title, ...(zone !== undefined && { created_at: `${born}${zone}` }) })
  await lookOnce()
  vi.useRealTimers()
  expect(runs()).toHaveLength(is === 'new' ? 2 : 1)
})

test('an enquiry starts its run, though the task for the last one has its title', async () => {
  const { runs, lookOnce } = await making('Created task #7.', 'a1c2')
  vendors.ollama.always(taking('make', { title: 'Contact form' }))
  for (const id of ['b1c2', 'c1c2', 'd1c2']) {
    orders.unshift({ id, title: 'Contact form' })
    await lookOnce()
  }
  // One run for the first order and one for each of the three enquiries.
  expect(runs()).toHaveLength(4)
})

// Each entry is added after a further look and has no time, so it counts as new, though with
// doubt. Filling `doubtfulStarts` with 99 copies of the first start stands in for hours of such
// rounds.
test('a workflow that can’t know what it has made, since that is listed late, doesn’t start itself for ever', async () => {
  const { runs, lookOnce } = await making('Added it.', 1)
  for (let id = 2; id < 6; id++) {
    await lookOnce()
    // Once the newest run carries a remark instead of `completed`, nothing more is added. Five
    // runs are therefore the one for the first order and those for the entries 2 to 5.
    if (runs()[0] === 'completed') orders.unshift({ id, title: TITLE })
    await lookOnce()
    // It has gone on for hours.
    if (id === 3) for (const [key, times] of doubtfulStarts) doubtfulStarts.set(key, Array(99).fill(times[0]))
  }
  expect(runs()).toHaveLength(5)
  expect(runs()[0]).toMatch(/seems to start itself/)
})
