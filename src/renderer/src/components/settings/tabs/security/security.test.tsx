/*
 * Renders the whole tab on a stubbed window.tavik and presses the biometric switch through three
 * cases: a refused change, a stored one, and a second press while the first is still being stored.
 */
import { act } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { render } from '../../../../../shared/testing.tsx'
import { SecurityTab } from './SecurityTab.tsx'

afterEach(() => vi.unstubAllGlobals())

test('a switch changes once its state is stored, and otherwise says why not', async () => {
  const refusal = { ok: false, error: 'The key store is locked.' }
  // Refuses the first call and accepts those after it, until a pending promise replaces the answer
  // further down.
  const setBiometricUnlockEnabled = vi.fn().mockResolvedValueOnce(refusal).mockResolvedValue({ ok: true })
  vi.stubGlobal('tavik', {
    platform: 'darwin',
    auth: {
      isBiometricUnlockAvailable: async () => ({ available: true, label: 'Touch ID' }),
      getUser: async () => ({ id: 'ada' }),
      getBiometricUnlockEnabled: async () => false,
      setBiometricUnlockEnabled,
    },
    update: { getAutoUpdate: async () => false, whyNone: async () => null },
  })
  const { page } = await render(<SecurityTab />)
  const toggle = page.querySelector<HTMLElement>('[data-tvk-control="settings.toggle"]')
  const isOn = () => toggle?.getAttribute('aria-pressed')
  const press = () => act(async () => toggle?.click())

  await press()
  expect([isOn(), page.querySelector('[role=alert]')?.textContent]).toEqual(['false', refusal.error])
  await press()
  expect([isOn(), page.querySelector('[role=alert]')]).toEqual(['true', null])
  expect(setBiometricUnlockEnabled).toHaveBeenLastCalledWith({ userId: 'ada', enabled: true })

  let end = () => {}
  // The executor runs at once, so end is already the function that settles the promise when the
  // presses follow. Storing thus lasts until the test ends it.
  setBiometricUnlockEnabled.mockReturnValue(new Promise(resolve => (end = () => resolve({ ok: true }))))
  await press()
  await press()
  await act(async () => end())
  // Three calls for four presses: one refused, one accepted, and one for the last two together,
  // since a press during storing is ignored. If the fourth counted, there would be another call.
  expect([isOn(), setBiometricUnlockEnabled.mock.calls.length]).toEqual(['false', 3])
})
