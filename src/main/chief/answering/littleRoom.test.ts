/*
 * Chats with the chief through its request handlers while local test servers play models with a
 * small context or little memory, and checks that whole replies keep coming back. A test offers a
 * model, makes its server the provider, marks onboarding complete, fixes the reply and then sends
 * messages. The second argument of chief:chat names the conversation, so repeating it makes the
 * history grow from turn to turn. The servers, their logs and the chief's records are shared by
 * the tests, so a rule set for one test has to be undone before the next.
 */
import '../../frame/storage/testing.ts'
import { afterAll, expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import { startVendors } from '../../../../test/vendors/index.ts'
import { createWorkflow } from '../../agentWork/workflows/index.ts'
import { addProviders, setProviders } from '../../models/asking/testing.ts'
import { createAgent, listAgents, writeAgentFile } from '../../records/agents/index.ts'
import { createTask } from '../../records/tasks/index.ts'
import { registerChiefHandlers } from './index.ts'

/**
 * Awaited at the top level because the tests read the servers' base URLs as soon as they run.
 */
const vendors = await startVendors()
afterAll(vendors.stop)
registerChiefHandlers()
// Kaelo can do most there, so its prompt is the longest.
vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')

// The columns are the words for the title, the context size, and how often "hm " is repeated as
// thinking: 900 times makes 2,700 characters, 2900 times 8,700.
test.each([
  ['doesn’t think', 8192, 0],
  ['thinks', 8192, 900],
  ['thinks much', 16_384, 2900],
])(
  'a model that %s answers twelve messages in a row where its server counts the room for an answer, too',
  async (_how, context, thoughts) => {
    const { custom } = vendors
    // The id and the conversation name both contain the third column, so no row continues the
    // history of another.
    custom.offer({ id: `served-${thoughts}`, context })
    setProviders({ vendor: 'custom', baseUrl: custom.baseUrl })
    await request('chief:saveConfig', { onboardingComplete: true })
    // One sentence with its space is 55 characters, so an answer has 2,199 after trimming. By the
    // twelfth question, eleven of them, or 24,189 characters, have been said before.
    const text = 'There are many lamps, and each of them needs a switch. '.repeat(40).trim()
    custom.always({ thinking: 'hm '.repeat(thoughts), text })
    for (let turn = 1; turn <= 12; turn++) {
      const answer = await request('chief:chat', `t${thoughts}`, `What else is there? (${turn})`)
      // The string is compared in full, so a shortened answer or an explanation of an error fails
      // here.
      expect(answer).toMatchObject({ response: text })
    }
  },
)

test('a model of Ollama’s for which there is little memory answers sixteen messages in a row', async () => {
  const { ollama } = vendors
  ollama.offer({ id: 'small', memory: 9000 })
  setProviders({ vendor: 'ollama', baseUrl: ollama.baseUrl })
  await request('chief:saveConfig', { onboardingComplete: true })
  // 28 sentences make 1,539 characters; the sixteenth question follows fifteen such answers.
  const text = 'There are many lamps, and each of them needs a switch. '.repeat(28).trim()
  ollama.always(text)
  for (let turn = 1; turn <= 16; turn++) {
    expect(await request('chief:chat', 'memory', `What else? (${turn})`)).toMatchObject({ response: text })
  }
})

test('where no memory is left for a model, Ollama tries to load it a few times, and again once there is some', async () => {
  const { ollama } = vendors
  setProviders({ vendor: 'ollama', baseUrl: ollama.baseUrl })
  await request('chief:saveConfig', { onboardingComplete: true })
  ollama.always('There are many.')
  const ask = () => request('chief:chat', 'none', 'What else is there?')
  // Each row holds the memory, the expected response and the highest number of chat requests
  // permitted. The last row repeats the first, to show that the failure in between doesn't stick.
  for (const [memory, response, most] of [
    [99_999, 'There are many.', 1],
    [100, expect.stringContaining('There isn’t enough memory for Ollama'), 4],
    [99_999, 'There are many.', 1],
  ] as const) {
    ollama.offer({ id: 'crowded', memory })
    // Emptied on every pass, so that the count below covers this question alone.
    ollama.asked.length = 0
    expect(await ask()).toMatchObject({ response })
    // Only requests with messages count as attempts at an answer; whatever else is asked of the
    // server is left out. It is an upper limit, so fewer attempts pass too.
    expect(ollama.asked.filter(({ body }) => body?.messages).length).toBeLessThanOrEqual(most)
  }
})

test('what a small model only claims to have done is marked also where the conversation fills its room', async () => {
  const { ollama } = vendors
  ollama.offer({ id: 'full', context: 8192 })
  setProviders({ vendor: 'ollama', baseUrl: ollama.baseUrl })
  await request('chief:saveConfig', { onboardingComplete: true })
  ollama.claim(() => true)
  ollama.always(`I have sent it. ${'There are many lamps, and each of them needs a switch. '.repeat(20)}`)
  // Every turn is checked, not just the last, since the mark must survive both before and after
  // the history outgrows the context.
  for (let turn = 1; turn <= 20; turn++) {
    expect(await request('chief:chat', 'full', `Send it (${turn})`)).toHaveProperty(
      'undone',
      expect.any(String),
    )
  }
  // The predicate lives on the shared server and would otherwise apply to later tests.
  ollama.claim(() => false)
})

test('a model with little room answers, however much the user has written into the chief’s files', async () => {
  const { ollama } = vendors
  ollama.offer({ id: 'filled', context: 8192 })
  setProviders({ vendor: 'ollama', baseUrl: ollama.baseUrl })
  await request('chief:saveConfig', { onboardingComplete: true })
  const chief = listAgents('ws-default').find(({ privilegedRoles }) => privilegedRoles.includes('chief'))?.id
  // The file comes to about 29,000 characters. The sentence looked for below stands first, so it
  // is found if the file is cut at its end, but not if the file is dropped altogether.
  writeAgentFile(
    chief ?? '',
    'Soul.md',
    `Never write to Eve. ${'Our lamps are made of glass. '.repeat(1000)}`,
  )
  ollama.always('Hello, Tom.')
  expect(await request('chief:chat', 'files', 'I am Tom.')).toMatchObject({ response: 'Hello, Tom.' })
  expect(JSON.stringify(ollama.asked.at(-1)?.body)).toContain('Never write to Eve.')
  // Rather than that, it has less room for its thoughts.
  const { custom } = vendors
  custom.offer({ id: 'thinks', context: 12_000 })
  setProviders({ vendor: 'custom', baseUrl: custom.baseUrl })
  custom.always({ thinking: 'hm '.repeat(900), text: 'Hello, Tom.' })
  // The second message alone has 11,013 characters, which compete with the file and the thinking
  // for the same 12,000 tokens.
  for (const text of ['I am Tom.', `Sum this up: ${'There are many lamps. '.repeat(500)}`])
    expect(await request('chief:chat', 'thoughts', text)).toMatchObject({ response: 'Hello, Tom.' })
  expect(JSON.stringify(custom.asked.at(-1)?.body)).toContain('Never write to Eve.')
  // Emptied because later tests use the same chief.
  writeAgentFile(chief ?? '', 'Soul.md', '')
})

test('a model that was loaded with little room answers, however much is known of the user', async () => {
  const { lmstudio } = vendors
  lmstudio.offer({ id: 'least', context: 4096 })
  setProviders({ vendor: 'lmstudio', baseUrl: lmstudio.baseUrl })
  await request('chief:saveConfig', { onboardingComplete: true })
  const chief = listAgents('ws-default').find(({ privilegedRoles }) => privilegedRoles.includes('chief'))?.id
  writeAgentFile(chief ?? '', 'Soul.md', `Never write to Eve. ${'Our lamps are made of glass. '.repeat(100)}`)
  lmstudio.always('Hello, Tom.')
  expect(await request('chief:chat', 'least', 'I am Tom.')).toMatchObject({ response: 'Hello, Tom.' })
  expect(JSON.stringify(lmstudio.asked)).toContain('Never write to Eve.')
  // “Yes” follows from what was said before.
  expect(await request('chief:chat', 'least', 'And my shop?')).toMatchObject({ response: 'Hello, Tom.' })
  // Looks up the newest request with messages at each call, so it can be reused after further
  // turns.
  const read = () => JSON.stringify(lmstudio.asked.findLast(({ body }) => body?.messages)?.body)
  // The fixed reply is "Hello, Tom.", so this text can only stem from the user's earlier message.
  expect(read()).toContain('I am Tom.')
  lmstudio.always('There are many lamps. '.repeat(150).trim())
  for (const text of ['Which lamps are there?', 'And in blue?']) await request('chief:chat', 'least', text)
  expect(read()).toContain('Never write to Eve.')
  // Nor does a larger one know less that takes over.
  const { custom } = vendors
  custom.offer({ id: 'large', context: 32_768 })
  custom.always('Hello, Tom.')
  // Added beside the first provider instead of replacing it, so the small model is still
  // configured when the long message arrives.
  addProviders({ vendor: 'custom', baseUrl: custom.baseUrl })
  const long = `Sum this up: ${'There are many lamps. '.repeat(500)}`
  expect(await request('chief:chat', 'large', long)).toMatchObject({ response: 'Hello, Tom.' })
  expect(JSON.stringify(custom.asked.at(-1)?.body)).toContain('Never write to Eve.')
  writeAgentFile(chief ?? '', 'Soul.md', '')
})

test('a “no” answers a question, though its message leaves the model no room for the conversation', async () => {
  const { ollama } = vendors
  ollama.offer({ id: 'full', context: 8192 })
  setProviders({ vendor: 'ollama', baseUrl: ollama.baseUrl })
  await request('chief:saveConfig', { onboardingComplete: true })
  // The server turns down whatever contains the user's refusal, so the proposal can't depend on
  // the model having answered that message.
  ollama.refuse(message => message.includes('No, thanks.'))
  ollama.next('I can. <capability_action>{"id":"meeting.start"}</capability_action>', 'It is about lamps.')
  const asked = await request('chief:chat', 'no', 'Could you listen?')
  await request('chief:chat', 'no', `No, thanks. Sum this up: ${'There are many lamps. '.repeat(550)}`)
  const token = 'capabilityProposal' in asked ? (asked.capabilityProposal?.token ?? '') : ''
  // Approving with the token of the first answer now reports the proposal as resolved: the "no"
  // settled it, although it came with 12,100 characters of other text.
  expect(await request('chief:approveCapability', token, 'no')).toMatchObject({
    message: expect.stringContaining('resolved'),
  })
  ollama.refuse(() => false)
})

test('a model that was loaded with little room answers in a workspace of the first days', async () => {
  const { lmstudio } = vendors
  lmstudio.offer({ id: 'small', context: 4096 })
  setProviders({ vendor: 'lmstudio', baseUrl: lmstudio.baseUrl })
  await request('chief:saveConfig', { onboardingComplete: true })
  const workspaceId = 'ws-default'
  const given = { workspaceId, agentId: '', agentName: 'Mira', agentColor: '' }
  for (const name of ['Mira', 'Otto', 'Anna', 'Carl', 'Marketing Lead', 'Bookkeeping'])
    createAgent({ workspaceId, name, icon: '', color: '' })
  for (const name of ['Weekly report', 'Invoices', 'Answer enquiries', 'Newsletter']) createWorkflow({ name })
  // Four texts in two states make eight tasks, on top of six agents and four workflows, all
  // competing for 4096 tokens.
  for (const text of [
    'Write the offer for Meier',
    'Sum up the meeting',
    'Find five suppliers',
    'Plan the fair',
  ])
    for (const status of ['running', 'done'] as const) createTask({ ...given, text, status })
  lmstudio.always('Hello, Tom.')
  const chief = listAgents(workspaceId).find(({ privilegedRoles }) => privilegedRoles.includes('chief'))?.id
  writeAgentFile(chief ?? '', 'Soul.md', 'Our lamps are made of glass. '.repeat(100))
  const said = `I am Tom. ${'I have a shop for lamps, and want to write to our customers. '.repeat(6)}`
  expect(await request('chief:chat', 's', said)).toMatchObject({ response: 'Hello, Tom.' })
})
