import { vendors } from '../../../../test/outside.ts'
import '../../frame/storage/testing.ts'

import { afterAll, expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import { setProviders } from '../../models/asking/testing.ts'
import { appendUserFact, createAgent, listAgents } from '../../records/agents/index.ts'
import { registerChiefHandlers } from './index.ts'

const { anthropic, custom, stop } = vendors
afterAll(stop)
registerChiefHandlers()

interface Block {
  readonly text: string
  readonly cache_control?: object
}

/** What the vendor reads, in its order, up to each place where it is told to keep it. */
function keptOf({ system, messages }: { system: Block[]; messages: { content: string | Block[] }[] }) {
  // Content that is a plain string becomes one block without a mark, so no kept stretch can end
  // there.
  const blocks = [system, ...messages.map(({ content }) => content)].flatMap(content =>
    typeof content === 'string' ? [{ text: content }] : content,
  )
  // Three blocks give lists of one, two and three texts. `kept` picks the lists whose last block
  // is marked, so its first entry is the shortest stretch and its last the longest.
  const read = blocks.map((_, index) => blocks.slice(0, index + 1).map(({ text }) => text))
  return { all: read.at(-1) ?? [], kept: read.filter((_, index) => blocks[index]?.cache_control) }
}

test('while the user talks, a vendor that charges for each request reads only what is new', async () => {
  setProviders({ vendor: 'anthropic' })
  await request('chief:saveConfig', { onboardingComplete: true })
  const chief =
    listAgents('ws-default').find(({ privilegedRoles }) => privilegedRoles.includes('chief'))?.id ?? ''
  // At about 75 characters each, the facts come to some 7,500, more than the 4,000 that may be new
  // below, so reading them again would fail the test.
  for (let n = 1; n <= 100; n++) {
    appendUserFact(chief, `Customer ${n} wants their lamps on a Tuesday, and never before eight o’clock.`)
  }
  for (const name of ['Ada', 'Bea', 'Cleo']) {
    // A new agent before each message changes what the chief is told of its agents, and the
    // stretch kept earlier has to survive that.
    createAgent({ workspaceId: 'ws-default', name, icon: '', color: '' })
    anthropic.next(`${name} is a fine name.`)
    await request('chief:chat', 's', `I like the name ${name}.`)
  }
  const [first, second, third] = anthropic.asked.map(({ body }) => keptOf(body))
  expect(third?.all.join('\n')).toMatch(/- Cleo — id [\s\S]*I like the name Cleo\.$/)
  for (const [before, after] of [
    [first, second],
    [second, third],
  ]) {
    const reused = before?.kept.at(-1) ?? []
    expect(after?.all.slice(0, reused.length)).toEqual(reused)
  }
  // The last mark stands after the latest finished exchange, so only what the third turn adds lies
  // behind it.
  expect(third?.kept.at(-1)?.at(-1)).toBe('Bea is a fine name.')
  // Without any mark `slice` would get undefined and return everything, which then counts as new.
  const paid = third?.all.slice(third.kept.at(-1)?.length).join('') ?? ''
  expect(paid.length).toBeLessThan(4000)

  appendUserFact(chief, 'Customer 101 wants no lamps.')
  anthropic.next('Noted.')
  await request('chief:chat', 's', 'Thanks.')
  const fourth = keptOf(anthropic.asked.at(-1)?.body)
  expect(fourth.all.join('\n')).toContain('Customer 101')
  // The new fact reaches the vendor, yet the shortest kept stretch stays the same, so the fact
  // must stand behind it.
  expect(fourth.kept[0]).toEqual(third?.kept[0])
  const [fixed = ''] = fourth.kept[0] ?? []
  expect(fixed.length).toBeGreaterThan(10_000)
})

test('a server on this computer reads only what is new, but for each tenth message of a long conversation', async () => {
  setProviders({ vendor: 'custom', baseUrl: custom.baseUrl })
  await request('chief:saveConfig', { onboardingComplete: true })
  // Only the date is faked, so timers that a request waits for still run.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 11, 30, 9) })
  custom.always('It is.')
  const anew: number[] = []
  for (let turn = 1; turn <= 26; turn++) {
    // The clock stands still between turns, so message n is stamped 09:n, as in 09:01 for the
    // first.
    vi.setSystemTime(Date.now() + 60_000)
    await request('chief:chat', 'long', 'Is it late?')
  }
  const asked = custom.asked.flatMap(({ body }) => (body?.messages ? [body.messages] : []))
  for (const [index, messages] of asked.entries()) {
    const before = asked[index - 1] ?? []
    // The first request is compared with an empty list and so counts as going on.
    const isGoneOn = JSON.stringify(messages.slice(0, before.length)) === JSON.stringify(before)
    if (!isGoneOn) anew.push(index + 1)
    expect(messages.at(-1).content).toMatch(`[09:${String(index + 1).padStart(2, '0')}]\nIs it late?`)
  }
  // A turn adds a question and a reply, so the five turns from 16 to 21, and from 21 to 26, are
  // ten messages each.
  expect(anew).toEqual([16, 21, 26])
  vi.useRealTimers()
})

test('where the user passes over a question, a server on this computer reads only what is new, too', async () => {
  setProviders({ vendor: 'custom', baseUrl: custom.baseUrl })
  createAgent({ workspaceId: 'ws-default', name: 'Mira', icon: '', color: '' })
  const call = { id: 'agent.curate', params: { agentName: 'Mira', content: 'Lamps are cheap' } }
  custom.next(`I can tell her. <capability_action>${JSON.stringify(call)}</capability_action>`)
  for (const said of ['Should Mira know of the lamps?', 'Is it late?', 'Is it dark?']) {
    await request('chief:chat', 'passed', said)
  }
  const messagesIn = ({ body }: { readonly body: { readonly messages: readonly unknown[] } }) => body.messages
  // These are the requests for “Is it late?” and “Is it dark?”, both sent after the offer was
  // passed over.
  const [before = [], after = []] = custom.asked.slice(-2).map(messagesIn)
  // Each reply is judged twice: whether it claims a deed, and whether the question has been answered.
  const judgements = custom.judged.slice(-4, -2).map(messagesIn)
  // With two judgements to a reply, the last four belong to the last two replies, and this takes
  // the earlier pair. Without the count, an empty list would pass the loop unchecked.
  expect(judgements).toHaveLength(2)
  for (const judgement of judgements) {
    expect(judgement.slice(0, before.length)).toEqual(before)
    // Apart from its own last message, a judgement is also the beginning of the next request, so
    // the server can go on from it.
    expect(after.slice(0, judgement.length - 1)).toEqual(judgement.slice(0, -1))
  }
})
