/*
 * Renders the real list, cards and editor against a fake window.tavik, and checks what the cards
 * say and which calls reach the main process. Each test begins with start, which returns the page,
 * a reader for the cards' text and the fake's assignments. Controls are used in two ways: click
 * presses the element as the user does, invoke goes through the control as the chief does. The
 * difference matters, since the chief's press may open but not close.
 */
import { act } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import type { Agent, Task } from '../../../../contract/index.ts'
import { getControl } from '../../../shared/index.ts'
import { render } from '../../../shared/testing.tsx'
import { RecordsContext, useSharedRecords } from '../records/useRecords.ts'
import { WorkProvider } from '../work/WorkProvider.tsx'
import { Agents } from './Agents.tsx'

beforeEach(() => {
  Element.prototype.scrollIntoView = () => {}
  // The clock and the intervals are faked, for the running times on the cards. Timeouts and
  // promises stay real, so awaited work goes on by itself.
  vi.useFakeTimers({
    toFake: ['Date', 'setInterval', 'clearInterval'],
    now: Date.parse('2025-05-01T12:00:00Z'),
  })
  // Vitest runs a function returned from beforeEach after the test.
  return () => {
    vi.useRealTimers()
    vi.unstubAllGlobals()
  }
})

/**
 * Holds just enough of an agent for the cards, hence the cast.
 */
const agent = (id: string, ...privilegedRoles: string[]) =>
  ({
    id,
    name: id,
    icon: '',
    color: '#fff',
    role: { jobTitle: '' },
    profile: {},
    privilegedRoles,
  }) as unknown as Agent

/**
 * 50 completed less 47 approved gives the 3 flagged tasks that the cards show.
 */
const stats = {
  trustMode: 'semi',
  trustSuggestion: null,
  tasksCompleted: 50,
  tasksApproved: 47,
  tasksRejected: 0,
}

/** A main process with these agents and tasks. */
async function start(agents: readonly Agent[], tasks: readonly Partial<Task>[] = [], own: object = {}) {
  // The agent starts on 'lamps' but not on 'spring'. The fakes change this set and
  // getAgentProjects reads it, so a repeated read shows the change.
  const assigned = new Set(['lamps'])
  const projects = ['lamps', 'spring'].map(id => ({ id, name: id, clientId: null }))
  const change = (method: 'add' | 'delete') =>
    vi.fn(async ({ projectId }: { projectId: string }) => {
      assigned[method](projectId)
      return { ok: true }
    })
  const tavik = {
    agents: {
      list: async () => agents,
      // More than the 50 in the stats. The card shows the larger number, 62.
      get: async () => ({ meta: { tasksCompleted: 62 } }),
      getTrustStats: async () => stats,
    },
    providers: { list: async () => [] },
    context: { get: async () => ({ projectId: null }) },
    tasks: {
      list: async (_: string, { status }: { status: string }) => tasks.filter(task => task.status === status),
      onChanged: () => () => {},
    },
    governance: { listTrustEvidenceForAgent: async () => [] },
    clients: { list: async () => [] },
    projects: {
      list: async () => projects,
      getAgentProjects: async () => projects.filter(project => assigned.has(project.id)),
      assignAgent: change('add'),
      unassignAgent: change('delete'),
    },
    ...own,
  }
  // Has to come before rendering, since the components read their data from it.
  vi.stubGlobal('tavik', tavik)
  const { page } = await render(<Rail />)
  // Reads the page anew at each call, so it can be compared before and after a change.
  const cards = () => [...page.querySelectorAll('li')].map(card => card.textContent)
  return { page, cards, assigned, projects: tavik.projects }
}

function Rail() {
  return (
    <RecordsContext value={useSharedRecords()}>
      <WorkProvider>
        <Agents folded={false} onHire={() => {}} />
      </WorkProvider>
    </RecordsContext>
  )
}

/**
 * Goes through the DOM, so the handler gets a real click event.
 */
const click = (id: string) => act(async () => (getControl(id)?.getEl() as HTMLElement | null)?.click())
const invoke = (id: string, input?: unknown) => act(async () => getControl(id)?.invoke(input))

test('each card says what its agent does, and the chief has none', async () => {
  const { cards } = await start(
    [agent('Kaelo', 'chief'), agent('Ansel', 'hr'), agent('Mira'), agent('Otto'), agent('Juno')],
    [
      { agentId: 'Mira', status: 'running', startedAt: '2025-05-01T11:59:30Z' },
      { agentId: 'Mira', status: 'running', startedAt: '2025-05-01T10:57:46Z' },
      { agentId: 'Otto', status: 'running', startedAt: '2025-05-01T11:59:30Z' },
      { agentId: 'Otto', status: 'paused_approval' },
      { agentId: 'Juno', status: 'done' },
    ],
  )
  // Mira's time counts from her earliest running task: from 10:57:46 to 12:00:00 is 1:02:14. Otto
  // has a running task too, but the paused one wins. Ansel comes last as a system agent, and
  // Kaelo, the chief, is left out.
  expect(cards()).toEqual(['MiraRunning · 1:02:14', 'OttoWaits for you', 'Juno', 'Ansel'])
  await act(async () => vi.advanceTimersByTime(1000))
  expect(cards()[0]).toBe('MiraRunning · 1:02:15')
})

test('the chief opens a card, reads the evidence at once and never closes it', async () => {
  const { cards } = await start([agent('Mira')])
  // The second invoke finds the card open already and must leave it so.
  for (const press of [invoke, invoke]) {
    await press('app.toggle-expanded.Mira')
    expect(cards()).toEqual([expect.stringMatching(/^MiraTrust.*Tasks62 done, 3 flagged$/)])
  }
  await click('app.toggle-expanded.Mira')
  expect(cards()).toEqual(['Mira'])
})

test('the user decides how far an agent is trusted, and reads why that can’t be stored', async () => {
  const setTrustMode = vi.fn(async () => ({ ok: false, error: 'The disk is full.' }))
  // The spread in start is shallow, so this replaces the whole agents object and has to bring
  // along the reading methods too.
  const agents = {
    list: async () => [agent('Mira')],
    get: async () => ({ meta: { tasksCompleted: 62 } }),
    getTrustStats: async () => stats,
    setTrustMode,
  }
  const { page } = await start([], [], { agents })
  await click('app.toggle-expanded.Mira')
  // The chief chooses by the label, while the mode is what gets stored.
  await act(() => expect(getControl('app.trust-mode.Mira')?.invoke('Autonomous')).rejects.toThrow('full'))
  expect(setTrustMode).toHaveBeenCalledExactlyOnceWith({ agentId: 'Mira', mode: 'autonomous' })
  expect(page.querySelector('li [role="alert"]')?.textContent).toBe('The disk is full.')
  // A failed choice doesn't read the record again or change it, so the old mode stays.
  expect(getControl('app.trust-mode.Mira')?.readState()).toMatchObject({ label: 'Semi' })
})

test('evidence that can’t be read is said, on the card and to the chief', async () => {
  // Without stats readTrust throws, and that error reaches both the card and the caller.
  const agents = { list: async () => [agent('Mira')], get: async () => null, getTrustStats: async () => null }
  const { page } = await start([], [], { agents })
  await act(() => expect(getControl('app.toggle-expanded.Mira')?.invoke()).rejects.toThrow('can’t be read'))
  expect(page.querySelector('li [role="alert"]')?.textContent).toMatch('can’t be read')
})

test('the chief assigns projects and removes none; the user does both', async () => {
  const { assigned, projects } = await start([agent('Mira')])
  await invoke('app.edit-agent.Mira')
  // If this second press closed the editor, the switches used next would be gone.
  await invoke('app.edit-agent.Mira')
  await invoke('app.toggle.lamps', true)
  await invoke('app.toggle.spring', true)
  // 'lamps' was assigned from the start, so setting it to true must neither remove it nor store it
  // again.
  expect(projects.unassignAgent).not.toHaveBeenCalled()
  expect(projects.assignAgent).toHaveBeenCalledExactlyOnceWith({ agentId: 'Mira', projectId: 'spring' })
  expect(getControl('app.toggle.spring')?.readState()).toEqual({ checked: true })

  await click('app.toggle.lamps')
  expect([...assigned]).toEqual(['spring'])
  // A click by the user on the same button does close the editor.
  await click('app.edit-agent.Mira')
  expect(getControl('app.toggle.lamps')).toBeUndefined()
})

test('a refused assignment leaves the switch as it was and says why', async () => {
  const { page, projects } = await start([agent('Mira')])
  // Replaces the fake's own code, so the set stays unchanged and the lists read afterwards still
  // lack 'spring'.
  projects.assignAgent.mockResolvedValue({ ok: false, error: 'The disk is full.' } as never)
  await invoke('app.edit-agent.Mira')
  await click('app.toggle.spring')
  expect(getControl('app.toggle.spring')?.readState()).toEqual({ checked: false })
  expect(page.querySelector('[role="alert"]')?.textContent).toBe('The disk is full.')
})
