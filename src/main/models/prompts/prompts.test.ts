/*
 * Tests how tasks are routed to connected services and how texts are rewritten, against a local
 * test server that plays the vendor. openai.next queues the coming answers, which are used up in
 * order, and openai.asked keeps the requests that arrived, so a test can check both the result and
 * what the model was told. Handlers are registered once, and providers are set afresh before each
 * test.
 */
import '../../frame/storage/testing.ts'
import { afterAll, beforeEach, expect, test } from 'vitest'
import { request } from '../../../../test/request.ts'
import { startVendors } from '../../../../test/vendors/index.ts'
import { DEFAULT_WS_ID } from '../../frame/storage/index.ts'
import { createAgent, updateAgent } from '../../records/agents/index.ts'
import { setProviders } from '../asking/testing.ts'
import { enhance, registerPromptHandlers, routeTask } from './index.ts'
import { keywordRoute } from './taskRouter.ts'

const vendors = await startVendors()
const { openai } = vendors
afterAll(vendors.stop)
registerPromptHandlers()
// void drops the returned list, since Vitest looks at what a beforeEach hook returns.
beforeEach(() => void setProviders({ vendor: 'openai', baseUrl: openai.baseUrl }))

const github = { id: 'first', platformId: 'github', name: 'GitHub' }
const second = { id: 'second', platformId: 'github', name: 'GitHub at work' }
const stripe = { id: 'money', platformId: 'stripe', name: 'Stripe' }

/**
 * Wraps the decision in a Markdown code fence, as models often do, so the reading of such answers
 * is tested as well.
 */
const fenced = (decision: object) => `\`\`\`json\n${JSON.stringify(decision)}\n\`\`\``
const toGithub = { route: 'platform', platformId: 'github', confidence: 'high', reason: 'Live data' }

// The model's answer is checked against the connected accounts. An unknown account, 'third', falls
// back to the first one of that service, and an unconnected service, 'slack', to plain AI with low
// confidence. An answer without a decision is replaced by a choice by keywords, which method
// shows. The rows list just the properties that matter, as toMatchObject ignores others.
test.each([
  {
    says: 'an account',
    answer: fenced({ ...toGithub, platformCredentialId: 'second' }),
    decision: { ...toGithub, platformCredentialId: 'second', method: 'ai' },
  },
  {
    says: 'an account that is not there',
    answer: JSON.stringify({ ...toGithub, platformCredentialId: 'third' }),
    decision: { ...toGithub, platformCredentialId: 'first', method: 'ai' },
  },
  {
    says: 'a service that is not connected',
    answer: fenced({ ...toGithub, platformId: 'slack' }),
    decision: {
      route: 'ai',
      confidence: 'low',
      reason: 'Router returned unknown platform — defaulted to AI',
      method: 'ai',
    },
  },
  {
    says: 'no JSON',
    answer: 'Use GitHub for that.',
    decision: {
      route: 'platform',
      platformId: 'github',
      platformCredentialId: 'first',
      method: 'keyword',
    },
  },
  { says: 'JSON without a decision', answer: 'null', decision: { route: 'platform', method: 'keyword' } },
])('a task goes where it can be done when the model names $says', async ({ answer, decision }) => {
  openai.next(answer)
  expect(await routeTask('List the open issues', [github, second], { agent: null })).toMatchObject(decision)
})

test('a decision that can’t be read is asked for once more', async () => {
  // The second answer depends on the request: the decision is given only if the unreadable answer
  // was sent back as the last message but one. Otherwise the reply is empty and the test fails.
  openai.next('That needs GitHub.', ({ body }) =>
    body.messages.at(-2).content === 'That needs GitHub.' ? fenced(toGithub) : '',
  )
  expect(await routeTask('What is new?', [github], { agent: null })).toMatchObject({
    ...toGithub,
    method: 'ai',
  })
})

test('an address in the request chooses the account, whatever the model says', async () => {
  const account = (id: string, address: string) => ({
    id,
    platformId: 'gmail',
    name: `Gmail of Google (${address})`,
  })
  const accounts = [account('ann', 'ann@x.org'), account('joann', 'joann@x.org'), github]
  const chosen = { route: 'platform', platformId: 'gmail', platformCredentialId: 'ann' }
  // The model names 'ann' each time. A single address overrules it, even in other capitals;
  // without an address, or with both, its choice stands.
  for (const [instruction, id] of [
    ['What is new in JoAnn@x.org?', 'joann'],
    ['What is new in my mail?', 'ann'],
    ['Copy the mails of ann@x.org to joann@x.org.', 'ann'],
  ] as const) {
    openai.next(JSON.stringify(chosen))
    expect(await routeTask(instruction, accounts, { agent: null })).toMatchObject({
      platformCredentialId: id,
    })
  }
})

test('a whole label chooses the account, and the name of its service chooses none', async () => {
  const names = ['GitHub', 'Work GitHub', 'Work', 'GitHub 2', 'Pier 7 Lamps']
  const accounts = names.map(name => ({ id: name, platformId: 'github', name }))
  // The third value is the account that the model names; if it is left out, the model names the
  // expected one, and the test is that its choice stands. "Work on" must not select the account
  // Work, and "GitHub 2 issues" is a number of issues as long as the model's account exists. With
  // an account that doesn't exist, the same words do lead to GitHub 2.
  for (const [instruction, id, chosen = id] of [
    ['List the open issues in work GitHub', 'Work GitHub', 'GitHub'],
    ['List the open issues in GitHub', 'Work GitHub'],
    ['List the open issues that I can work on', 'GitHub'],
    ['Create in GitHub 2 issues about lamps', 'GitHub'],
    ['Create in GitHub 2 issues about lamps', 'GitHub 2', 'none that exists'],
    ['List the issues of GitHub 2', 'GitHub 2', 'GitHub'],
    ['List the issues of Pier 7 Lamps', 'Pier 7 Lamps', 'GitHub'],
  ] as const) {
    openai.next(JSON.stringify({ route: 'platform', platformId: 'github', platformCredentialId: chosen }))
    expect(await routeTask(instruction, accounts, { agent: null })).toMatchObject({
      platformCredentialId: id,
    })
  }
})

test('where agents have no provider in common, a request is still read for the one who gets it otherwise', async () => {
  const [provider = ''] = setProviders({ vendor: 'openai', baseUrl: openai.baseUrl }).map(({ id }) => id)
  // The cast lets a record through that lacks fields which createAgent's type asks for.
  const hire = (name: string, allowedProviderIds: string[], credentialId: string, platformName: string) =>
    createAgent({
      ...{ workspaceId: DEFAULT_WS_ID, name, icon: '', color: '' },
      aiPermissions: { allowedProviderIds },
      webPlatformPermissions: [{ credentialId, platformId: '', platformName, accessLevel: 'write' }],
    } as never)
  // Mira and Zoe have no allowed provider in common, and each has one account of her own. Zoe's
  // provider is the one that the test server answers for.
  const mira = hire('Mira', ['here'], 'clinic', 'Clinic')
  const zoe = hire('Zoe', [provider], 'day', 'Google Calendar')
  const calendar = { id: 'day', platformId: 'google_calendar', name: 'Google Calendar' }
  const clinic = { id: 'clinic', platformId: 'custom_mcp', name: 'Clinic' }
  const route = (text: string) => routeTask(text, [calendar, clinic], { agent: zoe, shows: [mira, zoe] })
  const reword = (content: string) =>
    enhance({ ...draft, content, agentId: zoe.id, otherIds: [mira.id, zoe.id] })
  // The first answer is for the routing and the second for the rewriting, in the order of the
  // calls below.
  openai.next(JSON.stringify({ route: 'platform', platformId: 'google_calendar' }), 'Meet Bob.')
  expect(await route('I meet Bob at 10')).toMatchObject({ method: 'ai' })
  expect(await reword('I meet Bob at 10')).toMatchObject({ optimized: 'Meet Bob.' })
  // This is for Mira, and nobody else's provider reads it.
  const before = openai.asked.length
  // The route itself isn't compared here. What counts is that neither this call nor the next one
  // adds to the requests counted before.
  await route('Look for Ana Weber in the clinic')
  expect(await reword('Look for Ana Weber in the clinic')).toMatchObject({ provider: 'none' })
  expect(openai.asked).toHaveLength(before)
  // Both have the calendar, and it goes to the one who fits it best.
  updateAgent(mira.id, { webPlatformPermissions: zoe.webPlatformPermissions })
  openai.next('Add Bob.')
  expect(await reword('Add Bob to Google Calendar')).toMatchObject({ optimized: 'Add Bob.' })
})

// The word "pr" alone doesn't decide, as the second row shows. Capitals and the plural in
// "Invoices" do no harm, and the last row goes to Stripe although it mentions a repo.
test.each([
  ['Merge the pr today', 'github'],
  ['PR for the new page', undefined],
  ['Send last month’s Invoices', 'stripe'],
  ['Charge the customer of this repo', 'stripe'],
])('"%s" goes by its words to %s', (instruction, platformId) => {
  expect(keywordRoute(instruction, [stripe, github]).platformId).toBe(platformId)
})

/**
 * The test with Mira and Zoe uses this constant too, although it stands further up: test bodies
 * run after the whole module has been evaluated.
 */
const draft = {
  content: 'A dog on a beach',
  targetProvider: 'deepseek',
  targetModel: 'deepseek-chat',
  outputType: 'Video',
} as const

test('a prompt is rewritten for the model that receives it, and for its purpose', async () => {
  // The spaces and the line break around the first answer must be gone from the result.
  openai.next('  A golden dog.\n', '1. Walk the dog.')
  expect(await request('ai:optimizePrompt', draft)).toEqual({
    success: true,
    original: 'A dog on a beach',
    optimized: 'A golden dog.',
    provider: 'resolved',
  })
  await enhance({ ...draft, purpose: 'workflow-generation' })

  // The last two requests are in the order of the calls, and the first message of each is its
  // system prompt.
  const [transform, expand] = openai.asked.slice(-2).map(({ body }) => body.messages[0].content)
  expect(transform).toContain('"""\nA dog on a beach\n"""')
  expect(transform).toContain('OUTPUT TYPE: Video — the transformed prompt should produce a video')
  // This heading comes from the style guide for the target vendor, not from the template.
  expect(transform).toContain('GENERAL STRUCTURING:')
  expect(expand).toContain('INPUT BRIEF (expand this — do not execute it):\n"""\nA dog on a beach')
  expect(expand).not.toContain('OUTPUT TYPE')
})

test.each([
  ['a blank answer', { text: ' \n' }],
  ['a failure', { status: 403 }],
])('%s leaves the user’s text as it was', async (_, reply) => {
  // Two calls follow, so the same reply is queued twice.
  openai.next(reply, reply)
  const { content } = draft
  expect(await enhance(draft)).toEqual({ original: content, optimized: content, provider: 'none' })
  // Here the failure reaches the user as an error, whereas enhance hides it behind the unchanged
  // text.
  expect(await request('ai:enhance', 'workStyle', 'calm', {})).toEqual({
    success: false,
    error: expect.stringMatching(/Try again/),
  })
})

test('a field of an agent is improved with what is known of the agent', async () => {
  openai.next('Works calmly.\n')
  expect(await request('ai:enhance', 'workStyle', 'calm', { jobTitle: 'Editor' })).toEqual({
    success: true,
    value: 'Works calmly.',
  })
  // Only the job title was given, so "professional" and "prose" must come from the defaults. The s
  // flag lets the pattern run across the prompt's line breaks.
  expect(openai.asked.at(-1)?.body).toMatchObject({
    max_tokens: 200,
    messages: [
      { content: expect.stringMatching(/Editor.*professional.*prose.*"calm"/s) },
      { role: 'user', content: 'Improve the text as instructed.' },
    ],
  })
})
