/*
 * Follows the wake phrase through arming, detection and disarming, with a window that records what
 * it is told. Detection is reported as the page would report it, and the conversation's phase
 * shows whether it counted.
 */
import '../../frame/storage/testing.ts'

import { expect, test } from 'vitest'
import { report, request } from '../../../../test/request.ts'
import { setMainWindow } from '../../frame/window/index.ts'
import { disarmWakeForCapability, registerVoiceHandlers } from './index.ts'

registerVoiceHandlers()

test('the phrase opens a conversation while it is armed, and only in that mode', async () => {
  const told: string[] = []
  const isDestroyed = () => false
  const send = (channel: string) => channel.startsWith('wake:') && told.push(channel)
  setMainWindow({ isDestroyed, webContents: { isDestroyed, send } } as never)
  const phase = () => request('conversation:phase')

  expect(await request('wake:arm')).toEqual({
    ok: false,
    error: "wake listening needs Conversational mode (current: 'off')",
  })
  await request('voice:setConfig', { voiceMode: 'conversational' })
  // Arming was refused before the mode was changed, and the change alone doesn't arm, so this is
  // ignored.
  report('wake:detected')
  expect(await phase()).toBe('closed')

  expect(await request('wake:arm')).toEqual({ ok: true })
  report('wake:detected')
  expect(await phase()).toBe('open')
  report('conversation:doorClose')
  // Listening starts when armed, stops while the conversation is open, and resumes by itself once
  // the door closes.
  expect(told).toEqual(['wake:run', 'wake:stop', 'wake:run'])

  disarmWakeForCapability()
  report('wake:detected')
  expect(await phase()).toBe('closed')
  await request('wake:arm')
  // Leaving the conversational mode disarms, too.
  await request('voice:setConfig', { voiceMode: 'ptt' })
  expect(await request('wake:status')).toEqual({ armed: false })
})
