/*
 * Drives the settings drawer from outside, with `window.tavik` stubbed, and checks what the page
 * shows and what reaches the stubs. Before each test, `beforeEach` builds a new stub whose
 * provider list reads `stored`; a test fills that variable before it renders `Page`, or swaps
 * single methods later. Controls are mostly worked through their registered ids, as the chief does
 * it, and the rest through DOM events. Each step runs in `act`, so that React has applied the
 * changes before the page is looked at.
 */
import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ProviderConfig } from '../../../../contract/index.ts'
import { getControl, RegField } from '../../../shared/index.ts'
import { render } from '../../../shared/testing.tsx'
import { Modal } from '../layers/Modal.tsx'
import { RecordsContext, useSharedRecords } from '../records/useRecords.ts'
import { SettingsPanel } from './SettingsPanel.tsx'

let stored: ProviderConfig[]
/**
 * Stores as the real call is expected to: the place in the list becomes the rank, so Own, Alpha,
 * Zeta get 0, 10 and 20. The next `list` then answers the new order.
 */
const reorder = vi.fn(async (ids: readonly string[]) => {
  stored = ids.map((id, index) => ({
    ...(stored.find(p => p.id === id) as ProviderConfig),
    rank: index * 10,
  }))
  return { ok: true }
})
/**
 * The name is the id too, so the names on the page can be compared with the ids that `reorder` was
 * given.
 */
const provider = (name: string, type: 'cloud' | 'local', rank = 0) =>
  ({ id: name, name, type, rank, vendor: 'openai' }) as ProviderConfig
const flag = (id: string, length: number) => ({
  id,
  targetAgentId: 'otto',
  flaggedEntry: 'x'.repeat(length),
  reason: 'Contradicts the policy.',
  status: 'open',
  createdAt: '2026-03-01T10:00:00.000Z',
})

beforeEach(() => {
  stored = []
  // Forgets the calls but keeps the implementation, which the next test needs.
  reorder.mockClear()
  // Each media query matches, also that for reduced motion, so the drawer changes its tabs with a
  // duration of 0.
  vi.stubGlobal('matchMedia', () => ({ matches: true, addEventListener() {}, removeEventListener() {} }))
  vi.stubGlobal('tavik', {
    providers: { list: async () => stored, hasKey: async () => true, reorder, test: vi.fn() },
    agents: { list: async () => [] },
    context: { get: async () => ({ projectId: null }) },
    memoryManager: { getConfig: async () => null },
    vault: { getStatus: async () => ({}), sync: async () => ({}), listConflicts: async () => [] },
    anomalyFlags: {
      list: async () => [flag('a', 120), flag('b', 121)],
      resolve: async () => {
        throw new Error('The database is busy.')
      },
    },
  })
})
afterEach(() => vi.unstubAllGlobals())

/**
 * Calls `useSharedRecords` itself, so each rendered page reads its records from the stubs of its
 * own test.
 */
function Page({ navigateTo }: { navigateTo?: string }) {
  return (
    <RecordsContext value={useSharedRecords()}>
      <Modal open label="Settings" layer="settings" width={540} onClose={() => {}}>
        <SettingsPanel onClose={() => {}} navigateTo={navigateTo} />
      </Modal>
    </RecordsContext>
  )
}

/**
 * The promise rejects if the control's action does, so a test can expect the failure. With no
 * control of that id, nothing is pressed.
 */
const press = (id: string) => act(async () => getControl(id)?.invoke())
const order = (page: Element) => [...page.querySelectorAll('li .title')].map(name => name.textContent)

test('a press beside the settings closes them, unless it would lose what was begun there', async () => {
  const close = vi.fn()
  const { page } = await render(
    <Modal open label="Settings" layer="settings" width={540} onClose={close}>
      <RegField regId="settings.key" label="Key" />
    </Modal>,
  )
  const pressBeside = () => act(async () => page.querySelector<HTMLElement>('[data-layer] > div')?.click())
  const type = (text: string) => {
    // Setting `value` from code fires no event, so the input event is sent by hand.
    const field = page.querySelector('input') as HTMLInputElement
    field.value = text
    field.dispatchEvent(new InputEvent('input', { bubbles: true }))
  }
  type('sk-1')
  await pressBeside()
  expect(close).not.toHaveBeenCalled()
  // An emptied field counts as nothing begun, so the same press now closes.
  type('')
  await pressBeside()
  expect(close).toHaveBeenCalledOnce()
})

test.each([
  {
    what: 'providers that were never put in order start with those of this computer, and stay so',
    given: [provider('Zeta', 'cloud'), provider('Alpha', 'cloud'), provider('Own', 'local')],
    shown: ['Own', 'Alpha', 'Zeta'],
    sent: [[['Own', 'Alpha', 'Zeta']]],
  },
  {
    what: 'an order that the user chose is kept',
    given: [provider('Zeta', 'cloud'), provider('Own', 'local', 10)],
    shown: ['Zeta', 'Own'],
    sent: [],
  },
])('$what', async ({ given, shown, sent }) => {
  stored = given
  const { page } = await render(<Page />)
  expect(order(page)).toEqual(shown)
  // `mock.calls` is a list of calls, each a list of arguments, and the one argument is a list of
  // ids: hence three levels in `sent`. An empty list means that nothing was stored.
  expect(reorder.mock.calls).toEqual(sent)
})

test('an order that can’t be stored is taken back, and says so', async () => {
  stored = [provider('A', 'cloud'), provider('B', 'cloud', 10)]
  // A refusal comes as an answer, not as an exception, and leaves `stored` as it was.
  reorder.mockImplementationOnce(async () => ({ ok: false, error: 'The disk is full.' }) as never)
  const { page } = await render(<Page />)
  await act(async () =>
    getControl('settings.move.A')
      ?.getEl()
      ?.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowDown', bubbles: true })),
  )
  // The arrow key would have put A below B; after the refusal the page shows the stored order
  // again.
  expect(order(page)).toEqual(['A', 'B'])
  expect(page.querySelector('[role=alert]')?.textContent).toBe('The order was not stored. The disk is full.')
})

test('a form that is open already stays as it is when the chief opens it', async () => {
  await render(<Page />)
  await press('settings.add-provider-2')
  await act(async () => getControl('settings.provider-vendor')?.invoke('mistral'))
  // If this second press closed the form or began it anew, the vendor would be lost, and with it
  // the model that is expected next.
  await press('settings.add-provider-2')
  expect(getControl('settings.default-model')?.readState()).toBe('mistral-large-latest')
  // The key can be filled in through its control but not read back: the state stays null.
  await act(async () => getControl('settings.api-key')?.invoke('sk-secret'))
  expect(getControl('settings.api-key')?.readState()).toBeNull()
  // Blanks alone count as no key.
  await act(async () => getControl('settings.api-key')?.invoke('  '))
  await expect(press('settings.add-provider')).rejects.toThrow('API key required for this provider')
})

test('a provider’s late failure says nothing of the address that was tested since', async () => {
  stored = [provider('Own', 'local')]
  const { promise, resolve } = Promise.withResolvers<object>()
  // The first check waits for `promise`, which the test settles later; the second succeeds at
  // once.
  const test = vi.fn(async () => ({ available: true }) as object).mockReturnValueOnce(promise)
  Object.assign(window.tavik.providers, { test })
  const { page } = await render(<Page />)
  let late: unknown
  await act(async () => {
    // Only started here, not awaited, as it can't end before `resolve` is called. The expectation
    // also handles the rejection from the beginning.
    late = expect(getControl('settings.on-test.Own')?.invoke()).rejects.toThrow('can’t be reached')
  })
  await press('settings.on-test.Own')
  // The older check fails after the newer one has succeeded. Its caller still gets the error, but
  // the page must not show it.
  await act(async () => resolve({ available: false, error: 'It can’t be reached.' }))
  await late
  expect(test).toHaveBeenCalledTimes(2)
  expect(page.textContent).not.toContain('can’t be reached')
})

test('a provider whose key can’t be stored is not there twice after another try', async () => {
  const { page } = await render(<Page />)
  // `add` stores the provider before it throws, each time under a new id. If the failed one
  // weren't removed, the second try would leave two rows.
  Object.assign(window.tavik.providers, {
    hasKey: async () => false,
    remove: async (id: string) => {
      stored = stored.filter(each => each.id !== id)
    },
    add: async () => {
      stored = [...stored, provider(crypto.randomUUID(), 'cloud')]
      throw new Error('OS encryption unavailable')
    },
  })
  await press('settings.add-provider-2')
  await act(async () => getControl('settings.api-key')?.invoke('sk-secret'))
  const add = () => getControl('settings.add-provider')?.invoke()
  for (let tries = 0; tries < 2; tries++) {
    await act(() => expect(add()).rejects.toThrow('OS encryption unavailable'))
    expect(order(page)).toHaveLength(1)
  }
})

test('a request for a tab is followed once, and an unresolved doubt comes back', async () => {
  const { page, rerender } = await render(<Page navigateTo="settings:memory" />)
  // Gives the length of each entry as shown, counting an ellipsis if one follows the letters.
  const entries = () =>
    [...page.querySelectorAll('li')].map(li => /x+…?/.exec(li.textContent ?? '')?.[0].length)
  expect(entries()).toEqual([120, 121])
  await expect(press('settings.resolve.a')).rejects.toThrow('The database is busy.')
  // The stubbed `resolve` failed, so flag a has to stand in its old place again.
  expect(entries()).toEqual([120, 121])

  await press('settings.sound')
  // The same `navigateTo` as before is no new request: the drawer has followed it already, and the
  // tab that the user chose since stays.
  await rerender(<Page navigateTo="settings:memory" />)
  await expect.poll(() => page.textContent).toContain('Master Volume')
})

test('rules for the memory manager that are half written outlive a look at another tab', async () => {
  const config = { agentName: 'Sage', personality: 'concise', memoryPolicy: 'Old', onboardingComplete: true }
  const memoryManager = { getConfig: async () => config, saveConfig: async () => config }
  // A copy with one part replaced; the others are still those of `beforeEach`.
  vi.stubGlobal('tavik', { ...window.tavik, memoryManager })
  await render(<Page navigateTo="settings:memory" />)
  await press('settings.edit-2')
  await press('memoryManager.next')
  await press('memoryManager.next-2')
  // Looked up at each use, since the field is gone while another tab is shown and registers anew
  // afterwards.
  const rules = () => getControl('memoryManager.memory-policy')
  await act(async () => rules()?.invoke('New'))
  await press('settings.sound')
  await press('settings.memory')
  expect(rules()?.readState()).toBe('New')
  await press('memoryManager.handle-complete')
  // Once completed, the form opens at its first step again, with the name.
  await press('settings.edit-2')
  expect(getControl('memoryManager.memory-manager-name')?.readState()).toBe('Sage')
})

test('a resolved flag leaves the focus to the next one; each names its agent, and its button the flag', async () => {
  const agents = { list: async () => [{ id: 'otto', name: 'Otto', profile: {}, privilegedRoles: [] }] }
  const anomalyFlags = { list: async () => [flag('a', 1), flag('b', 1)], resolve: async () => true }
  vi.stubGlobal('tavik', { ...window.tavik, agents, anomalyFlags })
  const { page } = await render(<Page navigateTo="settings:memory" />)
  const buttons = [...page.querySelectorAll<HTMLElement>('li button')]
  const [first, second] = buttons as [HTMLElement, HTMLElement]
  expect(first.closest('li')?.textContent).toContain('Otto · 2026-03-01')
  expect(first.getAttribute('aria-label')).toBe('Resolve: Contradicts the policy.')
  // Pairs each button with what has the focus once its flag is gone: the next row or, after the
  // last, the element labelled “Anomaly flags”. Both are looked up before the first click, so the
  // second row must remain the same element.
  for (const [button, heir] of [
    [first, second.closest('li')],
    [second, page.querySelector('[aria-label="Anomaly flags"]')],
  ] as const) {
    // `click()` doesn't move the focus, so it is set first, as a real press would.
    button.focus()
    await act(async () => button.click())
    expect(document.activeElement).toBe(heir)
  }
})
