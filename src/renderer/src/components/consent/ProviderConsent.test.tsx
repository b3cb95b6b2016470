/*
 * Renders the question about moving work to a paid provider, and plays the main process by calling
 * the callback that the component has registered. Time is faked, since the rules under test are
 * mostly about it: how long a question waits for a pause in typing, how long new text must stand
 * before it can be agreed to, and when the question expires. Answers are read from the calls of
 * `consentResponse`.
 */
import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ConsentRequired } from '../../../../contract/index.ts'
import { CONSENT_WAIT_MS } from '../../../../contract/providers.ts'
import { getControl } from '../../../shared/index.ts'
import { render } from '../../../shared/testing.tsx'
import { ProviderConsent } from './ProviderConsent.tsx'

const consentResponse = vi.fn()
/**
 * Set when the component subscribes, so `ask` works only after a render.
 */
let require: (question: ConsentRequired) => void

beforeEach(() => {
  // The clock of `performance` has to move with the timers, because the reading time is measured
  // by it. Frames aren't faked here; tests that depend on them turn them into timeouts.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  const onConsentRequired = (callback: typeof require) => {
    require = callback
    return () => {}
  }
  vi.stubGlobal('tavik', { providers: { onConsentRequired, consentResponse } })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  consentResponse.mockClear()
})

const question = (from: string, to: string, caller = 'chief'): ConsentRequired => ({
  from: { id: from, name: from, vendor: 'ollama', type: 'local' },
  to: { id: to, name: to, vendor: 'openai', type: 'cloud' },
  reason: 'local-to-paid',
  caller,
})
/**
 * The callback waits for a pause in typing before it adds a question. The asynchronous `act` lets
 * that wait settle, if nobody types, and the dialog render.
 */
const ask = (...asked: Parameters<typeof question>) => act(async () => void require(question(...asked)))
/** A dialog that is being closed is still on the page, but inert. */
const isAsked = () => document.querySelector('[data-layer]:not([inert])') !== null

test('a question that comes during a gate is asked behind it, and all questions are answered at once', async () => {
  const { page, rerender } = await render(<ProviderConsent held />)
  await ask('Ollama', 'OpenAI')
  await ask('LM Studio', 'OpenAI', 'acting')
  expect(isAsked()).toBe(false)

  await rerender(<ProviderConsent held={false} />)
  // Names are listed once each: two models have stopped, but both questions lead to OpenAI.
  expect(page.textContent).toContain('Ollama and LM Studio can’t answer now. OpenAI can take over')
  expect(page.textContent).toContain('needed for your chief’s reply and an agent’s work.')
  await act(async () => getControl('consent.approve')?.invoke())
  expect(consentResponse.mock.calls).toEqual([[true]])
})

test('nobody agrees to work that has joined the question a moment ago', async () => {
  const { page } = await render(<ProviderConsent held={false} />)
  const agree = () => act(async () => getControl('consent.approve')?.invoke())
  await ask('Ollama', 'OpenAI')
  // Changes the text of an open question, which starts the reading time of 1000 ms. The first
  // question had started none, as it opened with its whole text.
  await ask('Ollama', 'OpenAI', 'acting')
  await agree()
  expect(consentResponse).not.toHaveBeenCalled()
  expect(page.textContent).toContain('an agent’s work')
  await act(async () => vi.advanceTimersByTime(1000))
  await agree()
  await ask('Ollama', 'OpenAI')
  // The answer before this has emptied the dialog, so this question opens afresh and can be agreed
  // to at once.
  await agree()
  expect(consentResponse.mock.calls).toEqual([[true], [true]])
})

test('a press on a question that has only just come answers nothing', async () => {
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => setTimeout(draw))
  const { page } = await render(<ProviderConsent held={false} />)
  await ask('Ollama', 'OpenAI')
  const buttons = [...page.querySelectorAll('button')]
  // A real click, unlike `invoke`, meets the button while it is still disabled. After 500 ms the
  // same button answers.
  buttons.at(0)?.click()
  expect(consentResponse).not.toHaveBeenCalled()
  await act(async () => vi.advanceTimersByTime(500))
  buttons.at(0)?.click()
  expect(consentResponse.mock.calls).toEqual([[true]])
})

test('a question that nobody waits for any more goes away', async () => {
  await render(<ProviderConsent held={false} />)
  await ask('Ollama', 'OpenAI')
  expect(isAsked()).toBe(true)
  await act(async () => vi.advanceTimersByTime(CONSENT_WAIT_MS))
  // Expiry only removes the question. No answer is sent from here, not even a no.
  expect(isAsked()).toBe(false)
  expect(consentResponse).not.toHaveBeenCalled()
})

test('no key answers a question until nobody writes any more', async () => {
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => setTimeout(draw))
  await render(<ProviderConsent held={false} />)
  await ask('Ollama', 'OpenAI')
  const press = (key: string) =>
    act(async () => {
      const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })
      document.activeElement?.dispatchEvent(event)
    })
  // Pauses count from the key before. Escape does nothing at 1.9 s, nor at 2.3 s, 0.4 s after the
  // last key. “の” comes at 2.9 s, and Escape at 4.8 s is still too close to it. At 5.4 s, 2.5 s
  // after the writing and 0.6 s after the last key, Escape declines.
  for (const [pause, key] of [
    [1900, 'Escape'],
    [400, 'Escape'],
    [600, 'の'],
    [1900, 'Escape'],
  ] as const) {
    await act(async () => vi.advanceTimersByTimeAsync(pause))
    await press(key)
    expect(isAsked()).toBe(true)
  }
  await act(async () => vi.advanceTimersByTimeAsync(600))
  await press('Escape')
  expect(consentResponse.mock.calls).toEqual([[false]])
})

test('a question waits until its user has paused in their writing', async () => {
  await render(<ProviderConsent held={false} />)
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'a' }))
  await ask('Ollama', 'OpenAI')
  // The key was pressed just before the question came: after 0.9 s it is still held back, and
  // after 1.1 s it is shown.
  await act(async () => vi.advanceTimersByTimeAsync(900))
  expect(isAsked()).toBe(false)
  await act(async () => vi.advanceTimersByTimeAsync(200))
  expect(isAsked()).toBe(true)
})

test('what joins an open question isn’t agreed to unseen, though its user types on', async () => {
  await render(<ProviderConsent held={false} />)
  await ask('Ollama', 'OpenAI')
  await act(async () => vi.advanceTimersByTimeAsync(3000))
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'a' }))
  // An open dialog doesn't wait for the typing to pause. If it did, it would still show the old
  // text without a new reading time, and the approval below would go through.
  await ask('Ollama', 'Anthropic', 'acting')
  await act(async () => getControl('consent.approve')?.invoke())
  expect(consentResponse).not.toHaveBeenCalled()
})
