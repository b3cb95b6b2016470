import { act } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import type { ChiefMessage, OverlayPrefs, VoiceConfig } from '../../contract/index.ts'
import { DEFAULT_PREFS } from '../../contract/overlay.ts'
import { render } from '../shared/testing.tsx'
import { CockpitApp } from './CockpitApp.tsx'

const told: unknown[] = []
const listeners = new Map<string, (payload: unknown) => void>()
const on = (channel: string) => (listener: (payload: never) => void) => {
  listeners.set(channel, listener as (payload: unknown) => void)
  return () => listeners.delete(channel)
}
const push = (channel: string, payload: unknown) => act(async () => listeners.get(channel)?.(payload))
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms))

let messages: Partial<ChiefMessage>[]
let turn: { turnId: string; text: string } | null
let config: Partial<VoiceConfig>
let setPrefs: (patch: Partial<OverlayPrefs>) => Promise<OverlayPrefs>
let setConfig: (patch: Partial<VoiceConfig>) => Promise<Partial<VoiceConfig>>

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue(null)
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
      disconnect() {}
    },
  )
  told.length = 0
  messages = []
  turn = null
  config = { voiceMode: 'ptt', voiceProviderId: 'elevenlabs', voiceCharacterId: 'ada' }
  setPrefs = async patch => ({ ...DEFAULT_PREFS, ...patch })
  setConfig = async patch => ({ ...config, ...patch })
  const voices = ['Ada', 'Bo'].map(name => ({ voice_id: name.toLowerCase(), name }))
  vi.stubGlobal('tavik', {
    platform: 'darwin',
    overlay: {
      getState: async () => ({ state: 'idle' }),
      getConsoleInfo: async () => ({ sessionId: 'a-conversation', userName: '' }),
      getPrefs: async () => DEFAULT_PREFS,
      setPrefs: (patch: Partial<OverlayPrefs>) => setPrefs(patch),
      onStateChange: on('state'),
      onConsoleInfo: on('session'),
      onPrefsChange: on('prefs'),
      onMicLevels: on('mic'),
      onTtsLevels: on('tts'),
      onNotice: on('notice'),
    },
    voice: {
      getConfig: async () => config,
      setConfig: (patch: Partial<VoiceConfig>) => setConfig(patch),
      fetchVoices: async () => ({ success: true, voices }),
      onModeChanged: on('mode'),
      orbPtt: (isHeld: boolean) => told.push(isHeld),
    },
    wake: { status: async () => ({ armed: false }), onArmedChanged: on('armed') },
    conversation: { doorToggle: () => told.push('conversation') },
    chief: {
      getHistory: async () => messages,
      getTurn: async () => turn,
      onStored: on('stored'),
      onDelta: on('delta'),
    },
  })
})

async function open() {
  const { page } = await render(<CockpitApp />)
  // Waits until everything has been read.
  await pass(0)
  const control = (id: string) => page.querySelector<HTMLElement>(`[data-tvk-control="cockpit.${id}"]`)
  const point = (id: string, type: string) =>
    act(async () => control(id)?.dispatchEvent(new PointerEvent(type, { bubbles: true })))
  return {
    page,
    control,
    press: (id: string) => point(id, 'pointerdown'),
    letGo: async (id: string) => {
      await point(id, 'pointerup')
      await act(async () => control(id)?.click())
    },
    /** React learns from this event that the pointer has left the element. */
    leave: (id: string) => point(id, 'pointerout'),
    click: (id: string) => act(async () => control(id)?.click()),
  }
}

test('a click on the orb opens a conversation, and one talks while it is held', async () => {
  const { press, letGo, leave } = await open()
  await press('orb')
  await pass(200)
  await letGo('orb')
  expect(told.splice(0)).toEqual(['conversation'])

  await press('orb')
  await pass(300)
  await letGo('orb')
  expect(told.splice(0)).toEqual([true, false])

  await press('orb')
  await pass(200)
  await leave('orb')
  await pass(300)
  expect(told).toEqual([])
})

test.each<[string, (cockpit: Awaited<ReturnType<typeof open>>) => unknown]>([
  ['the button is let go', ({ letGo }) => letGo('hold-to-talk')],
  ['the pointer leaves it', ({ leave }) => leave('hold-to-talk')],
  ['another window comes to the front', () => act(async () => window.dispatchEvent(new Event('blur')))],
  ['the page goes', () => act(async () => window.dispatchEvent(new Event('pagehide')))],
])('the microphone is closed when %s', async (_, end) => {
  const cockpit = await open()
  await cockpit.press('hold-to-talk')
  expect(told).toEqual([true])
  await end(cockpit)
  expect(told).toEqual([true, false])
})

test('a reply is shown while it is written, and then as it is stored; of other conversations nothing is', async () => {
  turn = { turnId: 't', text: 'It was under way' }
  const { page } = await open()
  const transcript = () => page.querySelector('[aria-label="Transcript"]')?.textContent
  const write = async (text: string, sessionId = 'a-conversation') => {
    await push('delta', { sessionId, turnId: 't', text })
    await pass(100)
  }
  await write(' already.')
  await write('Elsewhere', 'another')
  expect(transcript()).toBe('KAELOIt was under way already.')
  expect(page.querySelectorAll('div[data-live]')).toHaveLength(1)

  turn = null
  const proposal = {
    id: 'project.delete',
    title: 'Delete a project',
    details: [{ label: 'Project', value: 'Lamps' }],
  }
  messages = [
    {
      id: 'm',
      role: 'assistant',
      content: 'I can.\n\nThis is for the model',
      event: {
        type: 'proposal',
        textEnd: 6,
        proposal: { ...proposal, gate: 'destructive', paramsSummary: '' },
      },
    },
  ]
  await push('stored', { sessionId: 'a-conversation' })
  expect(transcript()).toBe('KAELOI can.Delete a projectProjectLamps')
  expect(page.querySelector('[data-live]')).toBeNull()
  const announced = () => page.querySelector('[role=log]')?.textContent
  await vi.waitFor(() => expect(announced()).toContain('I can.'))

  // This is what the main window sends as soon as it asks for the password.
  await push('session', { sessionId: null, userName: '' })
  expect([transcript(), announced()]).toEqual(['Waiting for the next exchange…', ''])
})

test('what can’t be stored is as it was, with a sentence that says why', async () => {
  const { page, control, click } = await open()
  const refuse = async () => {
    throw new Error('The disk is full.')
  }
  setConfig = refuse
  await click('voice-pick.bo')
  expect(control('voice-pick.ada')?.ariaPressed).toBe('true')
  expect(page.querySelectorAll('[role="alert"]')).toHaveLength(1)

  setPrefs = refuse
  await click('presence-accent.#7C4DFF')
  await pass(0)
  expect(control('presence-accent.#00E5FF')?.ariaPressed).toBe('true')
  expect([...page.querySelectorAll('[role="alert"]')].map(line => line.textContent)).toEqual([
    'The disk is full.',
    'The disk is full.',
  ])
})

test('a slider that is being drawn isn’t thrown back by what was stored before', async () => {
  const { control } = await open()
  const slider = control('presence-glow') as HTMLInputElement
  const answers: ((prefs: OverlayPrefs) => void)[] = []
  setPrefs = () => new Promise(resolve => answers.push(resolve))
  const draw = (percent: number) =>
    act(async () => void window.__tvkControls?.get('cockpit.presence-glow')?.invoke(percent))
  await draw(50)
  await draw(90)
  await push('prefs', { ...DEFAULT_PREFS, glowIntensity: 0.5 })
  await act(async () => answers[0]?.({ ...DEFAULT_PREFS, glowIntensity: 0.5 }))
  expect(slider.value).toBe('90')
  await act(async () => answers[1]?.({ ...DEFAULT_PREFS, glowIntensity: 0.9 }))
  expect(slider.value).toBe('90')
  await push('prefs', { ...DEFAULT_PREFS, glowIntensity: 1.2 })
  expect(slider.value).toBe('120')
})
