/*
 * Tests the switcher as a whole against a stubbed main process. start puts the stub on the global
 * object, renders the switcher in a Holder that keeps the active project, and returns the page
 * with the refusing mock. The tests then act in two ways: click presses the element as the user
 * does, and invoke goes through the registered control as the chief does.
 */
import { act, useState } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { getControl } from '../../../shared/index.ts'
import { render } from '../../../shared/testing.tsx'
import { RecordsContext } from '../records/useRecords.ts'
import { ProjectSwitcher } from './ProjectSwitcher.tsx'

// Takes the stubbed main process away, so that no test sees that of the one before.
afterEach(() => vi.unstubAllGlobals())

/**
 * Without a client the project stands among the personal ones, and its id makes the control
 * "select.p".
 */
const lamps = { id: 'p', clientId: null, name: 'Reading lamps', color: null, archived: false }
const refusal = { ok: false, error: 'The disk is full.' }

/** Shows the switcher with a main process that has one project and refuses every change. */
async function start(own: object = {}) {
  // One mock serves both for creating a client and for storing the choice, so its calls cover both
  // unless a test replaces one of them.
  const refuse = vi.fn(async () => refusal)
  vi.stubGlobal('tavik', {
    clients: { list: async () => [], create: refuse },
    projects: { list: async () => [lamps] },
    context: { set: refuse },
    workspaces: { list: async () => ({ activeRoot: '/home', workspaces: [] }) },
    ...own,
  })
  const { page } = await render(<Holder />)
  return { page, refuse }
}

/**
 * Holds just what the switcher uses of the records: after a change, the shared projects are read
 * again.
 */
const RECORDS = { projects: { again: async () => {} } } as never

/**
 * Keeps the active project as the real parent would, so a choice that goes through would show in
 * the button.
 */
function Holder() {
  const [active, setActive] = useState<string | null>(null)
  return (
    <RecordsContext value={RECORDS}>
      <ProjectSwitcher activeProjectId={active} onContextChange={setActive} C={{ accent: '#00E5FF' }} />
    </RecordsContext>
  )
}

const control = (id: string) => getControl(`projectSwitcher.${id}`)
const click = (id: string) => act(async () => (control(id)?.getEl() as HTMLElement | null)?.click())
const invoke = (id: string, input?: unknown) => act(async () => control(id)?.invoke(input))

test('the user opens and closes the list, the chief only opens it', async () => {
  await start()
  // The order matters: the second step invokes an open list, which must stay open, and the last
  // one a closed list, which must open.
  for (const [press, isOpen] of [
    [click, true],
    [invoke, true],
    [click, false],
    [invoke, true],
  ] as const) {
    await press('toggle-open')
    expect(control('new-client') !== undefined).toBe(isOpen)
  }
})

test('a refused choice leaves the former project active and says why', async () => {
  const { page } = await start()
  await click('toggle-open')
  await click('select.p')
  expect(control('toggle-open')?.readState()).toMatchObject({ text: 'Default Workspace' })
  expect(page.querySelector('[role="alert"]')?.textContent).toBe('The disk is full.')
})

test('a refused name stays to be tried again, and the chief learns of the refusal', async () => {
  const { page, refuse } = await start()
  await click('toggle-open')
  await click('new-client')
  await click('add-3')
  // The field was still blank, so the button must not have sent anything.
  expect(refuse).not.toHaveBeenCalled()
  await invoke('client-name', ' Orrin & Vale ')
  await act(() => expect(control('add-3')?.invoke()).rejects.toThrow('The disk is full.'))
  // The name is sent without the spaces at its ends, while the field keeps them as typed.
  expect(refuse).toHaveBeenCalledWith({ name: 'Orrin & Vale' })
  expect(control('client-name')?.readState()).toBe(' Orrin & Vale ')
  expect(page.querySelector('[role="alert"]')?.textContent).toBe('The disk is full.')
})

test('a name counts while the choice before it is still being stored', async () => {
  // Storing the choice never ends here. The second click on the toggle relies on the list having
  // closed without waiting for it.
  const { refuse } = await start({ context: { set: () => new Promise(() => {}) } })
  await click('toggle-open')
  await click('select.p')
  await click('toggle-open')
  await click('new-client')
  await invoke('client-name', 'Orrin & Vale')
  await click('add-3')
  expect(refuse).toHaveBeenCalledWith({ name: 'Orrin & Vale' })
})

test('a list that is closed half-way opens without its form, and an open form is found again', async () => {
  const { page } = await start()
  const name = () => page.querySelector<HTMLInputElement>('input')?.value
  await invoke('toggle-open')
  await invoke('new-client')
  await invoke('client-name', 'Orrin')
  await click('toggle-open')
  await invoke('toggle-open')
  expect(name()).toBeUndefined()

  await click('new-client')
  expect(name()).toBe('')
  // The open form is registered under the id of the button it replaces, so the chief can invoke
  // that again without losing the form.
  await invoke('new-client')
  expect(name()).toBe('')
})

test('nothing can be chosen before the lists are there', async () => {
  // Replaces the whole clients object of the stub, since own is spread over it only at the top
  // level.
  const { page } = await start({ clients: { list: () => Promise.reject(new Error('no answer')) } })
  expect(page.textContent).toBe('⬡ Loading…')
  expect(control('toggle-open')).toBeUndefined()
})

test('without a project, one workspace of several is called by its name', async () => {
  const workspaces = [
    { root: '/work', name: 'Studio' },
    { root: '/home', name: 'Home' },
  ]
  // The active root picks the second entry. With a single workspace the text would be "Default
  // Workspace".
  await start({ workspaces: { list: async () => ({ activeRoot: '/home', workspaces }) } })
  expect(control('toggle-open')?.readState()).toMatchObject({ text: 'Home' })
})
