/*
 * Tests the version comparison, the size label and the updater from its start to the restart. An
 * emitter with mocked methods plays the update library, and a fake main window records what is
 * pushed to the page. The order of the tests matters: the last one uses the handlers that an
 * earlier one registered by starting the updater.
 */
import { EventEmitter } from 'node:events'
import { type BrowserWindow, dialog } from 'electron'
import { beforeEach, expect, test, vi } from 'vitest'
import { report, request } from '../../../../test/request.ts'
import { setMainWindow } from '../window/index.ts'
import { doWork } from '../work/index.ts'
import type { UpdateClient } from './client.ts'
import { formatUpdateSize } from './size.ts'
import { initAutoUpdater } from './updater.ts'
import { isNewerVersion } from './version.ts'

// What follows - or + is dropped, and missing or unreadable numbers count as 0: '1.2' equals
// '1.2.0', and 'latest' becomes 0.0.0. Levels are compared as numbers, so 1.10.0 is above 1.9.9.
test.each([
  ['1.2.3', 'v1.2.4-beta.1', true],
  ['1.2.3', '1.2.3+build5', false],
  ['1.10.0', '1.9.9', false],
  ['1.2', '1.2.0', false],
  ['1.2.3', ' 2 ', true],
  ['2.0.0', '1.9.9', false],
  ['0.9.7', 'latest', false],
])('from %s to %s is newer: %s', (current, candidate, newer) => {
  expect(isNewerVersion(current, candidate)).toBe(newer)
})

// One byte less than a megabyte rounds up to 1 MB. 1_073_741_824 bytes are 1024 MB, the point
// where the label changes to GB.
test.each([
  [null, 'unknown size'],
  [-1, 'unknown size'],
  [Number.POSITIVE_INFINITY, 'unknown size'],
  [1_048_575, '1 MB'],
  [1_073_741_824, '1.0 GB'],
])('%s bytes are %s', (bytes, label) => {
  expect(formatUpdateSize(bytes)).toBe(label)
})

/**
 * Both flags begin as the opposite of what the updater sets, so that the test can see the change.
 */
const client = Object.assign(new EventEmitter(), {
  autoDownload: true,
  autoInstallOnAppQuit: false,
  setFeedURL: vi.fn<UpdateClient['setFeedURL']>(),
  checkForUpdates: vi.fn(async () => {}),
  downloadUpdate: vi.fn(async () => {}),
  quitAndInstall: vi.fn(),
})

const pushes = vi.fn()
/**
 * getMainWindow asks the window whether it is destroyed, so the fake needs an answer to that.
 */
const page = { isDestroyed: () => false, send: pushes }
const window = Object.assign(new EventEmitter(), {
  isDestroyed: () => false,
  isMinimized: () => false,
  focus() {},
  webContents: page,
})
setMainWindow(window as unknown as BrowserWindow)

const log = vi.fn()
/**
 * The options read these two through functions, so a change also reaches an updater that is
 * already running.
 */
let busy = false
let automatic = false
const options = {
  log,
  isBusy: () => busy,
  isAutomatic: () => automatic,
  isInstalled: true,
  version: '1.0.0',
  loadClient: async () => client,
}

// This forgets the recorded calls, but the listeners on the emitter stay.
beforeEach(() => vi.clearAllMocks())

test('the updater says why it did not start, and asks nothing then', async () => {
  const reason = async (changes: object) => initAutoUpdater({ ...options, ...changes })
  expect(await reason({ enabled: false })).toEqual({ started: false, reason: 'disabled' })
  // Without a value, the updater asks app.isPackaged, which is false in a test.
  expect(await reason({ isInstalled: undefined })).toEqual({ started: false, reason: 'dev-build' })
  const loadClient = () => Promise.reject(new Error('damaged'))
  expect(await reason({ loadClient })).toEqual({ started: false, reason: 'load-failed' })
  // The feed is refused only once, so that the next test can start the updater.
  client.setFeedURL.mockImplementationOnce(() => {
    throw new Error('no address')
  })
  expect(await reason({})).toEqual({ started: false, reason: 'feed-failed' })
  expect(client.checkForUpdates).not.toHaveBeenCalled()
})

test('nothing downloads unasked, and the restart is offered once, when nobody is disturbed', async () => {
  // Only intervals are faked. Promises and other timers run as usual.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  client.checkForUpdates.mockRejectedValueOnce(new Error('offline'))
  expect(await initAutoUpdater(options)).toEqual({ started: true })
  expect(client).toMatchObject({ autoDownload: false, autoInstallOnAppQuit: true })

  // The running version is no update and pushes nothing. The next one has 80 × 1_048_576 =
  // 83_886_080 bytes.
  client.emit('update-available', { version: '1.0.0', files: [] })
  client.emit('update-available', { version: '1.1.0', files: [{ size: 80 * 1_048_576 }] })
  expect(pushes.mock.calls).toEqual([
    ['update:available', { version: '1.1.0', sizeBytes: 83_886_080, sizeLabel: '80 MB' }],
  ])
  expect(client.downloadUpdate).not.toHaveBeenCalled()

  client.downloadUpdate.mockRejectedValueOnce(new Error('404\nwith its headers'))
  const failed = { ok: false, error: 'The update could not be downloaded (404). Try again later.' }
  expect(await request('update:download')).toEqual(failed)
  expect(await request('update:download')).toEqual({ ok: true })

  pushes.mockClear()
  // The first tick finds the application busy and pushes nothing. The second, at 240 seconds,
  // finds it idle and prompts for 1.1.0. After that, 1.2.0 brings no second prompt.
  busy = true
  client.emit('update-downloaded', { version: '1.1.0', files: [] })
  vi.advanceTimersByTime(120_000)
  expect(pushes).not.toHaveBeenCalled()
  busy = false
  vi.advanceTimersByTime(120_000)
  client.emit('update-downloaded', { version: '1.2.0', files: [] })
  vi.advanceTimersByTime(600_000)
  expect(pushes.mock.calls).toEqual([['update:ready', { version: '1.1.0' }]])

  pushes.mockClear()
  // The setting is read at each event, so the next version downloads at once and isn't announced.
  automatic = true
  client.downloadUpdate.mockClear()
  client.emit('update-available', { version: '1.3.0', files: [] })
  expect(client.downloadUpdate).toHaveBeenCalledOnce()
  expect(pushes).not.toHaveBeenCalled()
  client.emit('error', new Error('disk full'))
  expect(log).toHaveBeenLastCalledWith('[autoUpdate] check/download failed (silent to user): disk full')
})

/** The updater still runs, since the test before has started it. */
test('a restart ends no work unless the user says so', async () => {
  // The work lasts until this promise is resolved, so the first request for a restart meets a busy
  // application.
  const ended = Promise.withResolvers<void>()
  const work = doWork({ name: 'A letter' }, () => ended.promise)
  const ask = vi.spyOn(dialog, 'showMessageBox')
  report('update:restartNow')
  await vi.waitFor(() => expect(ask).toHaveBeenCalledOnce(), 20_000)
  ended.resolve()
  await work
  expect(client.quitAndInstall).not.toHaveBeenCalled()
  // With no work left, the restart goes ahead without a question, so the dialog stays at one call.
  report('update:restartNow')
  await vi.waitFor(() => expect(client.quitAndInstall).toHaveBeenCalled(), 20_000)
  expect(ask).toHaveBeenCalledOnce()
})
