import { EventEmitter } from 'node:events'
import { mkdtempSync, readdirSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { report, request } from '../../../../../test/request.ts'
import type { Flow, FlowRun } from '../../../../contract/index.ts'
import { setMainWindow } from '../../../frame/window/index.ts'
import { registerPlayerBridge, runFlowOnRenderer } from './player.ts'

registerPlayerBridge()

const flow: Flow = {
  id: 'lamp.light',
  steps: [
    { controlId: 'lamp.open', checkpoint: 'open' },
    { controlId: 'lamp.on', checkpoint: 'on' },
  ],
}
const completed: FlowRun = { flowId: flow.id, steps: [], status: 'completed' }

/** The runs that the page was sent, and those that it was told to stop. */
let sent: { readonly runId: string }[]
let stopped: string[]
let folder: string

/** A window whose page does nothing by itself. */
function openWindow(): EventEmitter {
  const webContents = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    send: (channel: string, about: never) => (channel === 'player:stop' ? stopped : sent).push(about),
    setBackgroundThrottling: () => {},
    capturePage: async () => ({ toPNG: () => Buffer.from('png') }),
  })
  const window = Object.assign(new EventEmitter(), { isDestroyed: () => false, webContents })
  setMainWindow(window as unknown as BrowserWindow)
  return window
}

beforeEach(() => {
  sent = []
  stopped = []
  folder = join(mkdtempSync(join(homedir(), 'run-')), 'pictures')
})
afterEach(() => setMainWindow(null))

const nextRun = (count: number) => expect.poll(() => sent).toHaveLength(count)

test('pictures are numbered as they come, and their labels never leave the folder', async () => {
  openWindow()
  const run = runFlowOnRenderer(flow, folder)
  await nextRun(1)
  const { runId } = sent[0] as { runId: string }
  for (const label of ['lamp.light:start', `../../${'x'.repeat(100)}`]) {
    expect(await request('player:checkpoint', { runId, label })).toMatchObject({ ok: true })
  }
  report('player:done', { runId, run: completed })
  const files = ['00-lamp.light_start.png', `01-.._.._${'x'.repeat(54)}.png`]
  expect(await run).toEqual({ flowRun: completed, screenshots: files.map(file => join(folder, file)) })
  expect(readdirSync(folder).toSorted()).toEqual(files)
  const rights = ['.', ...files].map(file => statSync(join(folder, file)).mode & 0o777)
  if (process.platform !== 'win32') expect(rights).toEqual([0o700, 0o600, 0o600])
  expect(await request('player:checkpoint', { runId, label: 'late' })).toEqual({ ok: false })
})

test('a page that stops answering ends the run with the step that it owes, and does no more of it', async () => {
  openWindow()
  const run = runFlowOnRenderer(flow, folder, { timeoutMs: 1500 })
  // The page was still loading, so the run is sent again.
  await nextRun(2)
  const { runId } = sent[1] as { runId: string }
  for (const label of ['lamp.light:start', 'lamp.light:open']) {
    await request('player:checkpoint', { runId, label })
  }
  await expect(run).rejects.toThrow(
    "Player run 'lamp.light' did not complete within 1500ms: 'lamp.on' was not finished",
  )
  expect(sent).toEqual([
    { flow, runId },
    { flow, runId },
  ])
  expect(stopped).toEqual([runId])
  report('player:done', { runId, run: completed })
})

test('a run that the user stops answers with what was done, and one that had not begun never begins', async () => {
  openWindow()
  const stop = new AbortController()
  const [first, second] = [1, 2].map(() => runFlowOnRenderer(flow, folder, { signal: stop.signal }))
  await nextRun(1)
  const { runId } = sent[0] as { runId: string }
  await request('player:checkpoint', { runId, label: 'lamp.light:start' })
  stop.abort()
  expect(stopped).toEqual([runId])
  const half: FlowRun = { ...completed, status: 'stopped', stoppedAt: 'lamp.on' }
  report('player:done', { runId, run: half })
  expect(await first).toMatchObject({ flowRun: half })
  expect(await second).toMatchObject({ flowRun: { status: 'stopped', steps: [] } })
  expect(sent).toHaveLength(1)
})

test('a page that is loaded anew ends what the former one has begun', async () => {
  const { webContents } = openWindow() as EventEmitter & { readonly webContents: EventEmitter }
  const run = runFlowOnRenderer(flow, folder)
  await nextRun(1)
  webContents.emit('did-navigate')
  // The new page doesn't know the first run.
  await nextRun(2)
  await request('player:checkpoint', { runId: String(sent[0]?.runId), label: 'lamp.light:start' })
  webContents.emit('did-navigate')
  await expect(run).rejects.toThrow("The main window was loaded anew during 'lamp.light'.")
})

test('runs follow each other, and a closed window ends the one that is under way', async () => {
  const window = openWindow()
  const first = runFlowOnRenderer(flow, folder)
  const second = runFlowOnRenderer(flow, folder)
  await nextRun(1)
  setMainWindow(null)
  window.emit('closed')
  await expect(first).rejects.toThrow("The main window was closed during 'lamp.light'.")
  await expect(second).rejects.toThrow('main window not available — cannot drive the Player')
  expect(sent).toHaveLength(1)
})
