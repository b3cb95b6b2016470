/*
 * Drives the press handling of the orb with made-up pointer events on a fake clock and compares
 * the calls that reach the bridge, in their order. The listeners are registered once, and each
 * test starts with an empty list of calls. A test is a list of steps, either events at a distance
 * from the centre or waiting times. Since a press is remembered between events, each list that
 * begins one also ends it; otherwise the next test's press would be ignored.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { followPresses } from './gestures.ts'

const SIDE = 340
const CENTRE = SIDE / 2

let told: string[]
let mayMove: boolean

beforeAll(() => {
  const orb = document.body.appendChild(document.createElement('canvas'))
  // A dispatched event belongs to no real pointer that could be captured, so this call does
  // nothing here.
  orb.setPointerCapture = () => {}
  orb.getBoundingClientRect = () => new DOMRect(0, 0, SIDE, SIDE)
  // Notes a call as one line, its name followed by its arguments, so that `setWindowPosition(104,
  // 200)` becomes 'move 104 200'.
  const tell =
    (name: string) =>
    (...args: unknown[]) =>
      void told.push([name, ...args].join(' '))
  const bridge = {
    setIgnoreMouse: tell('ignore'),
    getPosition: async (): Promise<[number, number]> => [100, 200],
    setWindowPosition: tell('move'),
    dragEnd: tell('place'),
    orbPtt: tell('talk'),
    conversationDoorToggle: tell('conversation'),
    cockpitToggle: tell('cockpit'),
  }
  // Called once for all tests, since it offers no way to remove its listeners: a second call would
  // note everything twice. `mayMove` is passed as a function, so a test can still change it.
  followPresses(orb, bridge, () => mayMove)
})
beforeEach(() => {
  vi.useFakeTimers()
  told = []
  mayMove = true
})

type Kind = 'down' | 'move' | 'up' | 'cancel'

/** An event with its distance from the orb's centre, or a number of milliseconds in which nothing happens. */
type Step = readonly [Kind, number] | number

async function act(steps: readonly Step[]): Promise<void> {
  for (const step of steps) {
    if (typeof step === 'number') {
      await vi.advanceTimersByTimeAsync(step)
      continue
    }
    const [kind, beside] = step
    // Client and screen coordinates shift together, as they do for a real pointer over a window
    // that stands still.
    const at = { clientX: CENTRE + beside, clientY: CENTRE, screenX: 500 + beside, screenY: 500 }
    const target = document.querySelector('canvas') as HTMLCanvasElement
    target.dispatchEvent(new PointerEvent(`pointer${kind}`, { ...at, bubbles: true, cancelable: true }))
    // Lets the promise of `getPosition` settle before the next step. Until the window's place is
    // known, a drag moves nothing.
    await vi.advanceTimersByTimeAsync(0)
  }
}

const CLICK: readonly Step[] = [['down', 0], 50, ['up', 0]]

// In the drag, 4 pixels are just enough to begin one, and the window goes from 100 to 100 + 504 -
// 500 = 104. The 500 ms after that bring no talk, because the drag has stopped the hold timer. In
// the held press it is the other way round: once it is a talk, moving no longer makes it a drag.
test.each<[what: string, steps: readonly Step[], told: readonly string[]]>([
  ['a click', [...CLICK, 350], ['conversation']],
  ['a double click', [...CLICK, 200, ...CLICK, 1000], ['cockpit']],
  ['two clicks', [...CLICK, 360, ...CLICK, 360], ['conversation', 'conversation']],
  ['a held press', [['down', 0], 250, ['move', 3], ['up', 0], 1000], ['talk true', 'talk false']],
  [
    'a held press that wanders off',
    [['down', 0], 250, ['move', 90], ['up', 90]],
    ['talk true', 'talk false', 'ignore true'],
  ],
  ['a held press that the system ends', [['down', 0], 250, ['cancel', 0]], ['talk true', 'talk false']],
  ['a short press that the system ends', [['down', 0], ['cancel', 0], 1000], []],
  [
    'a drag',
    [['down', 0], ['move', 4], 500, ['move', 30], ['up', 30]],
    ['move 104 200', 'move 130 200', 'place 130 200'],
  ],
  ['a press beside the core', [['down', 80], 500, ['up', 80], 500], []],
  [
    'the pointer on its way',
    [
      ['move', 78],
      ['move', 80],
    ],
    ['ignore false', 'ignore true'],
  ],
])('%s', async (_, steps, expected) => {
  await act(steps)
  expect(told).toEqual(expected)
})

test('while it is at work the orb stays, and a press that moves is still one to talk', async () => {
  mayMove = false
  // The 10 pixels would otherwise be a drag. Here the press stays undecided, so its hold timer
  // runs on and opens the microphone.
  await act([['down', 0], ['move', 10], 250, ['up', 0]])
  expect(told).toEqual(['talk true', 'talk false'])
})
