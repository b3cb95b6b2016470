import { EventEmitter } from 'node:events'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { ChiefStateChange } from '../../../contract/index.ts'
import { enterEmptyHome, startStorage } from '../storage/testingHome.ts'

enterEmptyHome()
const { runMigrations, setAppPref } = await startStorage()
runMigrations()

/** What the system would show of the orb's window. */
let shown: {
  x: number
  y: number
  width: number
  height: number
  opacity: number
  isClickedThrough: boolean
  isVisible: boolean
}
let states: ChiefStateChange[]
let page: EventEmitter

vi.mock(import('../window/index.ts'), async original => ({
  ...(await original()),
  openFloatingWindow: ({ options }) => {
    const { x = 0, y = 0, width = 0, height = 0 } = options
    shown = { x, y, width, height, opacity: 1, isClickedThrough: false, isVisible: true }
    const send = (channel: string, payload: ChiefStateChange) =>
      channel === 'chief:stateChange' && states.push(payload)
    page = new EventEmitter()
    const webContents = Object.assign(page, { send, isDestroyed: () => false })
    return Object.assign(new EventEmitter(), {
      webContents,
      isDestroyed: () => false,
      isVisible: () => shown.isVisible,
      isFocusable: () => false,
      getBounds: () => shown,
      getOpacity: () => shown.opacity,
      setBounds: (bounds: object) => Object.assign(shown, bounds),
      setOpacity: (opacity: number) => Object.assign(shown, { opacity }),
      setIgnoreMouseEvents: (isClickedThrough: boolean) => Object.assign(shown, { isClickedThrough }),
      hide: () => Object.assign(shown, { isVisible: false }),
      showInactive: () => Object.assign(shown, { isVisible: true }),
      setMovable() {},
      setShape() {},
      setAlwaysOnTop() {},
      setVisibleOnAllWorkspaces() {},
    }) as never
  },
}))

const {
  broadcastChiefState,
  chiefState,
  createOverlayWindow,
  followDisplays,
  hideOrbForCockpit,
  isOnOrb,
  parkOrbForTask,
  registerAuxWindow,
  registerOverlayIpcHandlers,
  restoreOrbAfterCockpit,
  restoreOrbPosition,
  setOverlayCuActive,
  setOverlayState,
  showMicrophone,
} = await import('./index.ts')
const { setOverlayFocused } = await import('./window.ts')
const { act } = await import('../../../../test/electron.ts')
const { report, request } = await import('../../../../test/request.ts')

// On Linux no click goes through a window.
Object.defineProperty(process, 'platform', { value: 'darwin' })
beforeAll(registerOverlayIpcHandlers)
beforeAll(followDisplays)
beforeEach(() => {
  broadcastChiefState('idle')
  states = []
  createOverlayWindow()
})

test('the orb comes back to where the user left it, unless no display is there any more', async () => {
  const usual = { x: 580, y: 504 }
  expect(shown).toMatchObject({ ...usual, width: 760, height: 560 })
  report('overlay:dragEnd', 1000.4, -50)
  report('overlay:setWindowPosition', 0, 0)
  createOverlayWindow()
  expect(shown).toMatchObject({ x: 1000, y: -50 })

  for (const [stored, place] of [
    ['{"x":2500,"y":500,"v":2}', usual],
    ['{"x":100,"y":100}', { x: -40, y: 60 }],
    ['{"x":', usual],
    ['{}', usual],
  ] as const) {
    setAppPref('chief_overlay_position', stored)
    createOverlayWindow()
    expect(shown).toMatchObject(place)
  }
  await request('overlay:setPrefs', { sizeScale: 1.25, accentColor: '#123456' })
  expect(await request('overlay:getPrefs')).toMatchObject({ sizeScale: 1.25, accentColor: '#00E5FF' })
  createOverlayWindow()
  expect(shown).toMatchObject({ width: 950, height: 700 })
  await request('overlay:setPrefs', { sizeScale: 1 })
})

test('no display takes the orb with it, nor the place to which it comes back; once it is there again, so is the orb', () => {
  const usual = { x: 580, y: 504 }
  const beside = { x: 2200, y: 100 }
  const bounds = { x: 1920, y: 0, width: 1920, height: 1080 }
  const leave = [() => {}, () => parkOrbForTask({ x: 0, y: 0, width: 400, height: 300 }), hideOrbForCockpit]
  const comeBack = [() => {}, restoreOrbPosition, restoreOrbAfterCockpit]
  for (const [index, away] of leave.entries()) {
    act('screen.add', { bounds })
    report('overlay:dragEnd', beside.x, beside.y)
    expect(shown).toMatchObject(beside)
    away()
    act('screen.remove')
    comeBack[index]?.()
    expect(shown).toMatchObject(usual)
    act('screen.add', { bounds })
    expect(shown).toMatchObject(beside)
    away()
    act('screen.remove')
    act('screen.add', { bounds })
    comeBack[index]?.()
    expect(shown).toMatchObject(beside)
    act('screen.remove')
  }
  // Where it is seen, it stays.
  report('overlay:dragEnd', 100, 100)
  act('screen.add', { bounds })
  act('screen.remove')
  expect(shown).toMatchObject({ x: 100, y: 100 })
  setAppPref('chief_overlay_position', '')
})

test('only the orb itself is in the way of a click, not the air around it', () => {
  const [x, y] = [shown.x + 380, shown.y + 280]
  expect([0, 78, 90].map(beside => isOnOrb({ x: x + beside, y }))).toEqual([true, true, false])
})

test('in the background it steps back, but never with an open microphone', async () => {
  const opacities = () => {
    setOverlayFocused(false)
    return shown.opacity
  }
  expect(opacities()).toBe(0.3)
  broadcastChiefState('engaged')
  expect(opacities()).toBe(1)
  broadcastChiefState('idle')
  expect(shown.opacity).toBe(0.3)
  await request('overlay:setPrefs', { pinned: true })
  expect(opacities()).toBe(1)
  await request('overlay:setPrefs', { pinned: false })
})

test('an open microphone shows, whatever the chief does meanwhile', () => {
  const last = () => states.at(-1)
  showMicrophone('talk', true)
  broadcastChiefState('thinking')
  expect(last()).toMatchObject({ state: 'thinking', isHearing: true })
  showMicrophone('conversation', true)
  showMicrophone('talk', false)
  expect(last()).toMatchObject({ isHearing: true })
  showMicrophone('conversation', false)
  expect(last()).toMatchObject({ state: 'thinking', isHearing: false })
})

test('a preview claims no open microphone, and gives way after five seconds or to the chief', async () => {
  vi.useFakeTimers()
  const last = () => states.at(-1)
  broadcastChiefState('thinking')
  await request('overlay:requestResize', 'ambient')
  expect(last()).toMatchObject({ state: 'listening', isHearing: false })
  expect(chiefState()).toBe('thinking')
  await request('overlay:requestResize', 'constructor')
  expect(last()).toMatchObject({ state: 'idle' })
  vi.advanceTimersByTime(5000)
  expect(last()).toMatchObject({ state: 'thinking' })

  await request('overlay:requestResize', 'full')
  broadcastChiefState('engaged')
  vi.advanceTimersByTime(5000)
  expect(last()).toMatchObject({ state: 'engaged', isHearing: true })
  vi.useRealTimers()

  page.emit('did-finish-load')
  expect(states.slice(-2)).toEqual([last(), last()])
})

test('it makes way for what is done on the screen, and comes back after a task', () => {
  vi.useFakeTimers()
  const usual = { x: 580, y: 504 }
  setOverlayCuActive(true)
  parkOrbForTask({ x: 1400, y: 700, width: 400, height: 300 })
  expect(shown).toMatchObject({ x: -194, y: -94, opacity: 0.65, isClickedThrough: true })
  expect(isOnOrb({ x: shown.x + 380, y: shown.y + 280 })).toBe(false)
  vi.advanceTimersByTime(50)
  expect(shown.opacity).toBeCloseTo(0.6334, 4)
  vi.advanceTimersByTime(950)
  expect(shown.opacity).toBeCloseTo(0.48)

  report('overlay:setIgnoreMouse', false)
  parkOrbForTask({ x: 1500, y: 800, width: 200, height: 200 })
  expect(shown).toMatchObject({ x: -194, opacity: expect.closeTo(0.48), isClickedThrough: true })
  parkOrbForTask({ x: 0, y: 0, width: 400, height: 300 })
  expect(shown).toMatchObject({ x: 1354, y: 614 })
  setOverlayCuActive(false)
  vi.advanceTimersByTime(1000)
  restoreOrbPosition()
  expect(shown).toMatchObject({ ...usual, opacity: 0.3 })
  restoreOrbPosition()
  expect(shown).toMatchObject(usual)
  vi.useRealTimers()

  setOverlayState('acting')
  expect(shown).toMatchObject({ x: -194, y: 614, opacity: 0.8 })
})

test('during a task it is in nobody’s way, also where it is always shown', async () => {
  await request('overlay:setPrefs', { pinned: true })
  setOverlayCuActive(true)
  for (const isFocused of [true, false]) {
    setOverlayFocused(isFocused)
    expect(shown.isClickedThrough).toBe(true)
  }
  setOverlayCuActive(false)
  setOverlayFocused(false)
  expect(shown.isClickedThrough).toBe(false)
  await request('overlay:setPrefs', { pinned: false })
})

test('while the cockpit is open the orb is hidden, and both hear the same', () => {
  const { x, y } = shown
  const heard: string[] = []
  const isDestroyed = () => false
  const webContents = { isDestroyed, send: (channel: string) => heard.push(channel) }
  const cockpit = Object.assign(new EventEmitter(), { isDestroyed, webContents })
  registerAuxWindow(cockpit as never)
  hideOrbForCockpit()
  setOverlayState('acting')
  expect(shown.isVisible).toBe(false)

  states = []
  broadcastChiefState('speaking')
  cockpit.emit('closed')
  broadcastChiefState('idle')
  expect(heard).toEqual(['chief:stateChange'])
  expect(states).toHaveLength(2)
  restoreOrbAfterCockpit()
  expect(shown).toMatchObject({ x, y, isVisible: true })
})
