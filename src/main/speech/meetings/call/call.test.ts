import { powerMonitor, powerSaveBlocker, screen } from 'electron'
import { expect, test, vi } from 'vitest'
import type { WindowInfo } from '../../../frame/desktopAccess/index.ts'
import { createFrameParser } from './frames.ts'
import { findCall, hearCall } from './index.ts'
import { createAppLane } from './lane.ts'
import { callWindowIn, followWindow } from './windows.ts'

let open: readonly WindowInfo[] = []
vi.mock(import('../../../frame/desktopAccess/index.ts'), async original => ({
  ...(await original()),
  listWindows: async () => [...open],
}))

/** Each capture that was begun, by what it tells of its end. */
const captures: ((reason: string) => void)[] = []
let isHeard = true
vi.mock(import('./capture.ts'), async original => ({
  ...(await original()),
  startAudioTap(_target, _pid, { onFrame, onExit }) {
    if (isHeard) onFrame(Buffer.alloc(2))
    captures.push(onExit)
    return () => {}
  },
}))

const MS = 32

test.each([1, 7, 1_000_000])('frames and messages are told apart in pieces of %d bytes', size => {
  const sound = Buffer.from('AUD 3\n{"a":\n')
  const stream = Buffer.concat([
    Buffer.from(`{"id":1}\nAUD ${sound.length}\n`),
    sound,
    Buffer.from('AUD 0\nAUD 16001\nAUD -1\nAUD x\n\nAUD 2x\nab{"id":2}\n'),
  ])
  const read: unknown[] = []
  const push = createFrameParser(
    line => read.push(line),
    samples => read.push(Buffer.from(samples)),
  )
  for (let at = 0; at < stream.length; at += size) push(stream.subarray(at, at + size))
  expect(read).toEqual(['{"id":1}', sound, Buffer.alloc(0), '', Buffer.from('ab'), '{"id":2}'])
})

/**
 * Ten seconds into a meeting, the call begins to play sound. Answers the [start, length] of each segment that is cut
 * from it.
 */
function segments(play: (lane: ReturnType<typeof createAppLane>, sound: (ms: number) => void) => void) {
  const heard: number[][] = []
  const lane = createAppLane(
    () => 10_000,
    (startOffsetMs, wav) => heard.push([startOffsetMs, (wav.length - 44) / MS]),
  )
  play(lane, ms => {
    for (let left = ms; left > 0; left -= 500) lane.hear(Buffer.alloc(Math.min(left, 500) * MS))
  })
  return heard
}

test('speech in a call becomes segments with the time of their first sound', () => {
  const heard = segments((lane, sound) => {
    sound(500)
    sound(9500)
    lane.speechStarts()
    lane.speechStarts()
    sound(65_000)
    lane.speechEnds()
    sound(1000)
    lane.speechStarts()
    sound(300)
    lane.speechEnds()
    sound(3 * 3_600_000)
    lane.speechStarts()
    sound(10)
    lane.flush()
    lane.flush()
  })
  const start = 9500 + 10_000 - 300
  expect(heard).toEqual([
    [start, 30_000],
    [start + 30_000, 30_000],
    [start + 60_000, 5300],
    [9500 + 76_300 + 3 * 3_600_000 - 300, 310],
  ])
})

const window = (ownerName: string, title: string) =>
  ({ ownerName, title, bundleId: null }) as Partial<WindowInfo> as WindowInfo
const CHROME = 'Google Chrome'

test.each([
  ['meet', window(CHROME, 'abc-defg-hij'), true],
  ['meet', window('msedge', 'Lamp supplier – Microsoft Edge'), true],
  ['meet', window(CHROME, 'Meet - abc-defg-hij - Google Chrome'), true],
  ['meet', window(CHROME, 'Meet – Weekly'), true],
  ['meet', window(CHROME, 'Meet'), false],
  ['meet', window(CHROME, 'Google Meet - Google Chrome'), false],
  ['meet', window(CHROME, 'Meeting rooms'), false],
  ['meet', window('Notes', 'Meet - abc-defg-hij'), false],
  ['teams', window('ms-teams', 'Chat'), true],
  ['teams', window(CHROME, 'Call | Microsoft Teams'), true],
  ['teams', window(CHROME, 'The best teams'), false],
  ['zoom', window('zoom.us', 'Zoom Meeting'), false],
] as const)('a window of %s: %j', (appId, candidate, isCall) => {
  expect(callWindowIn([candidate], appId, 'Lamp supplier')).toBe(isCall ? candidate : undefined)
})

test.each([
  ['meet', [window(CHROME, 'Quarterly review'), window(CHROME, 'News'), window('Notes', 'Plan')], CHROME],
  ['meet', [window(CHROME, 'News'), window('Safari', 'Quarterly review')], undefined],
  ['meet', [window(CHROME, 'News'), window('Safari', 'Meet – Weekly')], 'Safari'],
  ['meet', [window('Notes', 'Plan')], undefined],
  ['zoom', [window(CHROME, 'News')], undefined],
  ['teams', [window(CHROME, 'News'), window('ms-teams', 'Call')], undefined],
  ['teams', [window('ms-teams', 'Chat'), window('msedge', 'Call | Microsoft Teams')], 'msedge'],
  ['teams', [window('Microsoft Teams', 'Call')], 'Microsoft Teams'],
  ['teams', [window('TeamSpeak', 'Friends'), window(CHROME, 'Call | Microsoft Teams')], CHROME],
] as const)('a call in %s is found among %j', async (appId, windows, application) => {
  open = windows
  expect((await findCall(appId, ''))?.application).toBe(application)
})

test('a call’s window counts as gone only if it was there, and not for a moment', async () => {
  vi.useFakeTimers()
  const over = new AbortController()
  const told: boolean[] = []
  const call = [window(CHROME, 'abc-defg-hij')]
  followWindow({ appId: 'meet', title: '' }, over.signal, isThere => told.push(isThere))
  for (const next of [[], [], call, [], call, [], [], [], call]) {
    open = next
    await vi.advanceTimersByTimeAsync(30_000)
  }
  over.abort()
  expect(told).toEqual([false, true])
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})

test.each<[string, captures: number, lost: number, (end: (reason: string) => void) => void]>([
  ['a display has gone', 2, 0, () => screen.emit('display-removed')],
  ['the capture ends with the display', 2, 0, end => end('NO_DISPLAY')],
  ['the capture is refused after a while', 1, 1, end => end('NO_DISPLAY')],
  ['the user ends it', 1, 1, end => end('Der Stream wurde beendet.')],
  [
    'the computer wakes, and the capture is given up before the system tells of it',
    2,
    0,
    end => {
      powerMonitor.emit('suspend')
      end('starved')
      powerMonitor.emit('resume')
    },
  ],
])('on macOS, a call in which %s has had %i captures and %i losses', async (what, count, lost, happen) => {
  isHeard = !what.includes('refused')
  vi.useFakeTimers()
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
  const hold = vi.spyOn(powerSaveBlocker, 'start')
  captures.length = 0
  open = [window(CHROME, 'abc-defg-hij')]
  const onLost = vi.fn()
  const call = { appId: 'meet', title: '', startedAt: new Date().toISOString() } as const
  const leave = hearCall(call, { onSegment() {}, onNamesMissing() {}, onLost })
  await vi.advanceTimersByTimeAsync(6000)
  expect(hold.mock.calls).toEqual([['prevent-display-sleep']])
  happen(reason => captures[0]?.(reason))
  await vi.advanceTimersByTimeAsync(3000)
  expect([captures.length, onLost.mock.calls.length]).toEqual([count, lost])

  // The one that was begun anew has ended at once, and would do so again.
  captures[1]?.('NO_DISPLAY')
  await vi.advanceTimersByTimeAsync(10_000)
  expect([captures.length, onLost.mock.calls.length]).toEqual([count, 1])
  leave()
  expect(powerSaveBlocker.isStarted(hold.mock.results[0]?.value)).toBe(false)
  expect(vi.getTimerCount()).toBe(0)
  platform.mockRestore()
  vi.useRealTimers()
})
