/*
 * Checks two sections of the governance settings against a stubbed `tavik` global, so no real
 * system setting is read or changed. Controls are pressed by their registered ids, and the page's
 * text, the stub's calls or the stored conversations tell the outcome. The computer use tests
 * share `open`, whose `state` object holds the switch and the permissions and can be altered in
 * the middle of a test.
 */
import { act } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { CHIEF_PAUSED } from '../../../../../../contract/chief.ts'
import { getControl } from '../../../../../shared/index.ts'
import { render } from '../../../../../shared/testing.tsx'
import { conversations, newConversation } from '../../../chat/talk/conversations.ts'
import { ComputerUseMasterSection } from './ComputerUseMasterSection.tsx'
import { SystemAgentsSection } from './SystemAgentsSection.tsx'

afterEach(() => vi.unstubAllGlobals())

const GRANTED = { accessibility: true, screenRecording: 'granted', listedName: 'Electron' }

/**
 * The stub's getters read `state` at each call, so a test that assigns `state.permissions` changes
 * what the next check finds. `setEnabled` writes to the same object.
 */
async function open(platform: string, permissions = GRANTED) {
  const state = { isOn: false, permissions }
  const openPermissionSettings = vi.fn(async () => {})
  vi.stubGlobal('tavik', {
    platform,
    ui: { onStateChanged: () => () => {} },
    control: { diagPermissions: async () => state.permissions },
    governance: {
      computerUse: {
        getEnabled: async () => state.isOn,
        setEnabled: async (isOn: boolean) => (state.isOn = isOn),
        openPermissionSettings,
      },
    },
  })
  const { page } = await render(<ComputerUseMasterSection />)
  return { page, state, openPermissionSettings }
}
/**
 * `act` waits until the updates that follow the press are drawn. An id without a control is passed
 * over silently, so only the later expectations can show it.
 */
const press = (id: string) => act(async () => getControl(id)?.invoke())

test('what the system still has to allow is named only while the switch is on', async () => {
  const { page, state, openPermissionSettings } = await open('darwin', {
    ...GRANTED,
    screenRecording: 'not-determined',
  })
  expect(page.textContent).toContain('COMPUTER USE [DISABLED]')
  expect(page.textContent).not.toContain('OS PERMISSIONS REQUIRED')
  await press('settings.handle-toggle')
  expect(page.textContent).toContain('COMPUTER USE [ENABLED]')
  expect(page.textContent).toContain('not-determined')
  expect(page.textContent).toContain('Allow Electron there')
  // Accessibility is granted here, so only the missing screen recording has a button.
  expect(getControl('settings.open-settings')).toBeUndefined()
  await press('settings.open-settings-2')
  expect(openPermissionSettings).toHaveBeenCalledWith('screen')

  state.permissions = GRANTED
  await press('settings.re-check')
  expect(page.textContent).not.toContain('OS PERMISSIONS REQUIRED')
})

test.each([
  ['linux', /switch changes nothing.*needs macOS or Windows/],
  ['win32', /control applications on this PC.*screenshots.*are sent/],
])('on %s the switch says what it stands for there', async (platform, what) => {
  const { page } = await open(platform)
  expect(page.textContent).toMatch(what)
})

test('once the system agents go on, no conversation says that they are paused', async () => {
  const setPauseState = vi.fn(async () => {})
  vi.stubGlobal('tavik', { system: { getPauseState: async () => 'chief+hr', setPauseState }, chief: {} })
  conversations.set('a', { ...newConversation, notice: CHIEF_PAUSED })
  conversations.set('b', { ...newConversation, notice: 'Another' })
  const notices = () => ['a', 'b'].map(id => conversations.get(id)?.notice)
  await render(<SystemAgentsSection />)
  await press('settings.cycle-pause')
  // The first press stores 'all', so the chief is still paused and its notice has to stay. After
  // the second, just that notice is cleared.
  expect(notices()).toEqual([CHIEF_PAUSED, 'Another'])
  await press('settings.cycle-pause')
  expect(setPauseState.mock.calls).toEqual([['all'], ['']])
  expect(notices()).toEqual([null, 'Another'])
})
