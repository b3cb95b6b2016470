import { runInNewContext } from 'node:vm'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { installBridge, type Ports } from './install.ts'
import { type Bridge, page } from './page.ts'

const invoke = vi.fn<Ports['invoke']>()
const send = vi.fn<Ports['send']>()
const reportError = vi.fn()
const log = vi.fn()
let listeners: Map<string, (...values: unknown[]) => void>
let tavik: Bridge

const push = (channel: string, ...values: unknown[]) => listeners.get(channel)?.(...values)

/**
 * The bridge is installed as in a real window: from the function's source text, and without access to anything in this
 * file.
 */
beforeEach(() => {
  vi.resetAllMocks()
  listeners = new Map()
  const ports: Ports = {
    invoke,
    send,
    listen: (channel, listener) => {
      if (listeners.has(channel)) throw new Error(`'${channel}' is already listened to.`)
      listeners.set(channel, listener)
    },
  }
  const world = { reportError, console: { log }, args: ['tavik', 'darwin', page, ports] }
  tavik = runInNewContext(`(${installBridge})(...args); tavik`, world)
})

test('the platform is known at once', () => expect(tavik.platform).toBe('darwin'))

describe('requests and reports', () => {
  const run = { flowId: 'f', steps: [], status: 'completed' } as const

  test.each<[string, () => unknown, unknown[]]>([
    ['several arguments', () => tavik.prefs.set('theme', 'dark'), ['prefs:setAppPref', ['theme', 'dark']]],
    ['none', () => tavik.tasks.permanentDeleteAllDeleted(), ['tasks:permanentDeleteAllDeleted', []]],
    ['null', () => tavik.tasks.permanentDeleteAllDeleted(null), ['tasks:permanentDeleteAllDeleted', [null]]],
    ['no options', () => tavik.meeting.start(), ['meeting:start', [{}]]],
    ['options', () => tavik.meeting.start({ title: 'T' }), ['meeting:start', [{ title: 'T' }]]],
    [
      'a record for two',
      () => tavik.player.checkpoint('r', 'saved'),
      ['player:checkpoint', [{ runId: 'r', label: 'saved' }]],
    ],
  ])('a request carries %s', async (_, ask, forwarded) => {
    invoke.mockResolvedValue('the answer')
    expect(await ask()).toBe('the answer')
    expect(invoke.mock.lastCall).toEqual(forwarded)
  })

  test('a report sends its arguments and gives nothing back', () => {
    expect(tavik.update.restartNow()).toBeUndefined()
    tavik.providers.consentResponse(false)
    tavik.meeting.segment('UklG', 0, 900)
    tavik.player.done('r', run)
    expect(send.mock.calls).toEqual([
      ['update:restartNow', []],
      ['provider:consentResponse', [{ approved: false }]],
      ['meeting:segment', [{ wavB64: 'UklG', startOffsetMs: 0, endOffsetMs: 900 }]],
      ['player:done', [{ runId: 'r', run }]],
    ])
  })

  test.each([
    ["Error invoking remote method 'agent:get': Error: No such agent.", 'No such agent.'],
    [
      "Error invoking remote method 'agent:get': AgentFileAccessError: Refused: Error: 5",
      'Refused: Error: 5',
    ],
    [
      "Error invoking remote method 'agent:get': Error: No handler registered for 'agent:get'",
      'This is not available yet (agent:get).',
    ],
    ['The window is closing.', 'The window is closing.'],
  ])('a failure "%s" reads as a sentence', async (message, sentence) => {
    invoke.mockRejectedValue(new Error(message))
    await expect(tavik.agents.get('a')).rejects.toMatchObject({ message: sentence })
  })
})

describe('subscriptions', () => {
  const first = vi.fn()
  const second = vi.fn()

  test('one that answers its end is ended alone, and once', () => {
    const stop = tavik.onTaskStream(first)
    tavik.onTaskStream(first)
    tavik.onTaskStream(second)
    stop()
    stop()
    push('task:streamChunk', 'chunk', 'more')
    expect(first.mock.calls).toEqual([['chunk']])
    expect(second.mock.calls).toEqual([['chunk']])
  })

  test('the latest single listener displaces every other on its channel', () => {
    tavik.on('chief:pttTrigger', first)
    tavik.voice.onPttTrigger(first)
    tavik.voice.onPttTrigger(second)
    push('chief:pttTrigger')
    expect(first).not.toHaveBeenCalled()
    expect(second.mock.calls).toEqual([[]])
    expect(log).toHaveBeenLastCalledWith(
      '[TTS:listener] onPttTrigger registered (prior listeners cleared, now 1)',
    )
  })

  test('a removal undoes one registration of its own twin', () => {
    const files = tavik.workspaceFs
    files.onBackupProgress(first)
    files.onBackupProgress(first)
    files.onBackupProgress(second)
    tavik.on('workspace:backupProgress', first)

    const callsAfter = (step: () => void) => {
      first.mockClear()
      step()
      push('workspace:backupProgress', 'progress')
      return first.mock.calls.length
    }
    expect(callsAfter(() => {})).toBe(3)
    expect(callsAfter(() => files.offBackupProgress(first))).toBe(2)
    expect(callsAfter(() => files.offBackupProgress(first))).toBe(1)
    expect(callsAfter(() => files.offBackupProgress(first))).toBe(1)
    expect(callsAfter(() => tavik.off('workspace:backupProgress', first))).toBe(0)
    expect(second).toHaveBeenCalledTimes(5)
  })

  test('only the generic listener gets every value of a push', () => {
    tavik.on('boot:done', first)
    tavik.boot.onDone(second)
    push('boot:done', 1, 2)
    expect(first.mock.calls).toEqual([[1, 2]])
    expect(second.mock.calls).toEqual([[1]])
  })

  test('a callback that throws keeps the push from nobody else', () => {
    const failure = new Error('broken view')
    tavik.window.onMaximizedChanged(() => {
      throw failure
    })
    tavik.window.onMaximizedChanged(second)
    push('window:maximizedChanged', true)
    expect(second).toHaveBeenCalledWith(true)
    expect(reportError).toHaveBeenCalledWith(failure)
  })

  test('a push is confirmed once its callback has returned', () => {
    tavik.ui.onStateChanged(first)
    push('ui:stateChanged', { domain: 'governance' })
    push('ui:stateChanged', { domain: 'governance', ackNonce: '' })
    expect(send).not.toHaveBeenCalled()

    first.mockImplementationOnce(() => expect(send).not.toHaveBeenCalled())
    push('ui:stateChanged', { domain: 'governance', ackNonce: 'n1' })
    expect(send.mock.calls).toEqual([['renderer:ack', ['n1']]])

    first.mockImplementationOnce(() => {
      throw new Error('broken view')
    })
    push('ui:stateChanged', { domain: 'governance', ackNonce: 'n2' })
    expect(send).toHaveBeenCalledOnce()
  })
})
