import { afterAll, expect, test } from 'vitest'
import { request } from '../../../../test/request.ts'
import { replaceAddresses, startVendors } from '../../../../test/vendors/index.ts'

const { anthropic, addresses, stop } = await startVendors()
afterAll(stop)
replaceAddresses(addresses)
await import('../../frame/storage/testing.ts')
const { createAgent } = await import('../../records/agents/index.ts')
const { setProviders } = await import('../../models/asking/testing.ts')
const { registerChiefHandlers } = await import('./index.ts')

interface Block {
  readonly text: string
  readonly cache_control?: object
}

/** What the vendor reads, in its order, up to each place where it is told to keep it. */
function keptOf({ system, messages }: { system: Block[]; messages: { content: string | Block[] }[] }) {
  const blocks = [system, ...messages.map(({ content }) => content)].flatMap(content =>
    typeof content === 'string' ? [{ text: content }] : content,
  )
  const read = blocks.map((_, index) => blocks.slice(0, index + 1).map(({ text }) => text))
  return { all: read.at(-1) ?? [], kept: read.filter((_, index) => blocks[index]?.cache_control) }
}

test('while the user talks, a vendor that charges for each request reads only what is new', async () => {
  setProviders({ vendor: 'anthropic' })
  registerChiefHandlers()
  await request('chief:saveConfig', { onboardingComplete: true })
  for (const name of ['Ada', 'Bea', 'Cleo']) {
    createAgent({ workspaceId: 'ws-default', name, icon: '', color: '' })
    anthropic.next(`${name} is a fine name.`)
    await request('chief:chat', 's', `I like the name ${name}.`)
  }
  const [first, second, third] = anthropic.asked.map(({ body }) => keptOf(body))
  expect(third?.all.join('\n')).toMatch(/- Cleo — id [\s\S]*I like the name Cleo\.$/)
  expect(first?.kept).toHaveLength(1)
  for (const [before, after] of [
    [first, second],
    [second, third],
  ]) {
    const reused = before?.kept.at(-1) ?? []
    expect(after?.all.slice(0, reused.length)).toEqual(reused)
  }
  expect(third?.kept.at(-1)?.at(-1)).toBe('Bea is a fine name.')
  const [fixed = ''] = third?.kept[0] ?? []
  expect(fixed.length / (third?.all.join('').length ?? 0)).toBeGreaterThan(0.8)
})
