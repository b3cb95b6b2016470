/*
 * Starts tasks on a faked screen and checks which vendors hear of their goal, and what ends them.
 * A task that has begun waits for a window in front that never comes, so it stays under way until
 * it is called off or its conversation is deleted. Only one task can run at a time, so both tests
 * see to it that the last one is over before they begin another.
 */
import '../../frame/storage/testing.ts'
import { afterAll, expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import { startVendors } from '../../../../test/vendors/index.ts'
import { STRANGERS } from '../../../contract/workOf.ts'
import { setComputerUseEnabled } from '../../frame/settings/index.ts'
import { setProviders } from '../../models/asking/testing.ts'
import { createAgent } from '../../records/agents/index.ts'
import { eventMessage, insertChiefMessage } from '../../records/conversations/index.ts'
import { getActiveTaskInfo, registerComputerUseHandlers } from '../../screens/screenTasks/index.ts'
import { registerChiefHandlers } from './index.ts'

const APP = 'com.mail'
const WINDOW = { title: 'Mail', bounds: { x: 0, y: 0, width: 9, height: 9 }, isOnscreen: true }

// Vitest lifts this call above the imports, before `APP` and `WINDOW` have values. That works
// because they are read only inside functions that are called later. What isn't replaced here
// stays real.
vi.mock('../../frame/desktopAccess/index.ts', async original => ({
  ...(await original<object>()),
  resolveAppTarget: async () => ({ ok: true, bundleId: APP, method: 'name' }),
  getPlatformAdapter: () => ({
    listTargets: async () => [{ appId: APP, name: 'Mail', pid: 1, windows: [WINDOW] }],
    activateTarget: async () => ({ ok: true }),
    startDispatcher: async () => {},
    stopDispatcher: async () => {},
    // The task goes no further than this.
    getFrontmost: () => new Promise(() => {}),
  }),
}))

vi.mock('../../screens/screenTasks/actingLine.ts', () => ({
  showActingLine: () => {},
  hideActingLine: () => {},
  closeActingLine: () => {},
}))

const vendors = await startVendors()
afterAll(vendors.stop)
const { ollama, openai } = vendors
registerChiefHandlers()
registerComputerUseHandlers()

test('what the goal of a task on the screen quotes of an agent’s work is kept from others, also once it is stopped', async () => {
  const { baseUrl } = openai
  // The second and third vendors differ in where they lead: `ollama` has its own server, while
  // `anthropic` shares that of `openai`, so whatever goes to either of those two is recorded in
  // `openai.asked`.
  const [, here] = setProviders(
    { vendor: 'openai', baseUrl },
    { vendor: 'ollama', baseUrl: ollama.baseUrl },
    { vendor: 'anthropic', baseUrl },
  )
  // Mira's work may only go to `ollama`, so a quote from it must not turn up in `openai.asked`.
  const aiPermissions = { allowedTools: [], allowedProviderIds: [here?.id ?? ''], maxTokensPerTask: 1000 }
  const mira = createAgent({ workspaceId: 'ws-default', name: 'Mira', icon: '', color: '', aiPermissions })
  const { agentId } = await request('chief:saveConfig', { onboardingComplete: true })
  setComputerUseEnabled(true)
  openai.always('Fine.')
  // The user talks in another conversation than the one the task belongs to.
  const say = (text: string) => request('chief:chat', 'here', text)

  // Stores a proposal as if the chief had made it, without asking a model. The task itself carries
  // no `workOf`, so this message is the only place that says whose work the goal quotes.
  const propose = (goal: string, workOf: string) => {
    const { content, event } = eventMessage({ type: 'task', goal })
    insertChiefMessage('there', 'assistant', content, { event, workOf })
  }
  const goal = 'Write “Rosewater rash” into a mail'
  propose(goal, mira.id)
  const task = {
    agentId: agentId ?? '',
    sessionId: 'there',
    goal,
    targetApp: 'Mail',
    mode: 'supervised',
  } as const
  // The first round calls off a task that is under way, the second one whose start hasn't been
  // answered yet.
  for (const hasBegun of [true, false]) {
    const start = request('cu:start', task)
    if (hasBegun) {
      expect(await start).toMatchObject({ ok: true })
      await say('How is it going?')
      // The chief may know that a task is running, though not what its goal says.
      expect(JSON.stringify(openai.asked.at(-1)?.body)).toContain('Computer-use task under way')
    }
    const { told } = await request('chief:callOff', 'here')
    // The user, unlike the vendor, is told the goal in full.
    expect(told?.content).toContain('Rosewater')
    // The start has to settle before the next round, or two would overlap.
    await start
    await say('What was that?')
  }
  // “How is it going?” is said in the first round only and “What was that?” in both, which makes
  // three.
  expect(openai.asked).toHaveLength(3)
  expect(JSON.stringify(openai.asked.map(({ body }) => body))).not.toMatch(/rosewater/i)

  // What was proposed after a page was read is the chief's own wording, and everybody may hear of it.
  propose('Answer Ann', STRANGERS)
  expect(await request('cu:start', { ...task, goal: 'Answer Ann' })).toMatchObject({ ok: true })
  await say('How is it going now?')
  expect(JSON.stringify(openai.asked.at(-1)?.body)).toContain('- Answer Ann — ')
  // It may still say what the page wants, so elsewhere it doesn't pass for words of the chief's alone.
  expect((await request('chief:callOff', 'here')).told).toMatchObject({ workOf: STRANGERS })
}, 20_000)

test('a task on the screen ends with its conversation, and with no other', async () => {
  setProviders({ vendor: 'anthropic', baseUrl: openai.baseUrl })
  setComputerUseEnabled(true)
  const { agentId } = await request('chief:saveConfig', { onboardingComplete: true })
  const begin = (sessionId: string) =>
    request('cu:start', {
      agentId: agentId ?? '',
      sessionId,
      goal: 'Tidy up',
      targetApp: 'Mail',
      mode: 'supervised',
    })
  const over = () => vi.waitFor(() => expect(getActiveTaskInfo()).toBeNull())
  // The task of the test before was called off, but may still be winding down.
  await over()
  for (const hasBegun of [true, false]) {
    // Each round needs its own id, since a conversation that was deleted is refused from then on.
    const sessionId = `begun ${hasBegun}`
    const start = begin(sessionId)
    if (hasBegun) {
      await start
      await request('chief:deleteSession', 'another')
      // The refusal shows that deleting another conversation has left the task running.
      expect(await begin('a third')).toMatchObject({ reason: 'A computer-use task is already running.' })
    }
    await request('chief:deleteSession', sessionId)
    // If the conversation goes before the start is answered, the start itself fails, so `ok`
    // equals `hasBegun`.
    expect(await start).toMatchObject({ ok: hasBegun })
    expect(await begin(sessionId)).toMatchObject({ reason: 'Its conversation was deleted.' })
    await over()
  }
})
