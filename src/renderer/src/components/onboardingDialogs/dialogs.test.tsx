/*
 * Renders both onboarding dialogs against a stubbed `window.tavik` and works them through their
 * registered controls. The dialogs share one `save` mock, so each test sees just the calls of the
 * dialog it renders. `beforeEach` resets the mocks, and `afterEach` removes the stub and the spy
 * again.
 */
import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getControl } from '../../../shared/index.ts'
import { render } from '../../../shared/testing.tsx'
import { ChiefOnboarding } from './ChiefOnboarding.tsx'
import { HrOnboarding } from './HrOnboarding.tsx'

const save = vi.fn()
const complete = vi.fn()

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.stubGlobal('tavik', { chief: { saveConfig: save }, hr: { saveConfig: save } })
  // The reset also drops earlier calls and queued answers, so it has to come before the default
  // answer is set.
  save.mockReset().mockResolvedValue({})
  complete.mockReset()
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

/**
 * An id that isn't registered clicks nothing and raises no error; it shows only in the
 * expectations that follow.
 */
const click = (id: string) => act(async () => (getControl(id)?.getEl() as HTMLElement | null)?.click())

test('the chief can be set up without an answer, and a failure leaves everything to be tried again', async () => {
  // Only the first save fails. The second press gets the default answer `{}`, and still sends
  // 'concise' without it being picked again.
  save.mockRejectedValueOnce(new Error('The disk is full.'))
  const { page } = await render(<ChiefOnboarding onComplete={complete} />)
  await click('onboardingChief.personality.concise')
  await click('onboardingChief.handle-complete')
  expect(page.querySelector('[role="alert"]')?.textContent).toBe('The disk is full.')
  expect(complete).not.toHaveBeenCalled()

  await click('onboardingChief.handle-complete')
  expect(save).toHaveBeenLastCalledWith({
    personality: 'concise',
    seedAnswers: { q1: '', q2: '', q3: '' },
    onboardingComplete: true,
  })
  expect(complete).toHaveBeenCalledOnce()
})

test('the HR agent needs a name', async () => {
  await render(<HrOnboarding onComplete={complete} />)
  const button = () => getControl('onboarding.hr.complete')?.readState()
  await act(async () => getControl('hrOnboarding.name')?.invoke('  '))
  expect(button()).toMatchObject({ enabled: false, text: 'INITIALIZE HR →' })
  await act(async () => getControl('hrOnboarding.name')?.invoke(' Clio '))
  expect(button()).toMatchObject({ enabled: true, text: 'INITIALIZE CLIO →' })
  // React listens at the root of the tree, so an event that didn't bubble would never reach the
  // field's handler.
  const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })
  await act(async () => getControl('hrOnboarding.name')?.getEl()?.dispatchEvent(enter))
  expect(save).toHaveBeenCalledExactlyOnceWith({ agentName: 'Clio', onboardingComplete: true })
})
