import '../storage/testing.ts'

import { beforeEach, expect, test } from 'vitest'
import { request } from '../../../../test/request.ts'
import { db, getAppPref, setAppPref } from '../storage/index.ts'
import {
  getChiefConfig,
  getComputerUseEnabled,
  getControlConfig,
  getCuIterationCap,
  getHrConfig,
  getMeetingConfig,
  getMemoryManagerConfig,
  getSearchConfig,
  getVoiceConfig,
  isComputerUseRefused,
  registerSettingsHandlers,
  saveChiefConfig,
  saveHrConfig,
  setComputerUseEnabled,
  setControlConfig,
  setCuIterationCap,
  setMeetingConfig,
  setSearchConfig,
  setVoiceConfig,
} from './index.ts'

registerSettingsHandlers()
beforeEach(() => db.exec('DELETE FROM app_prefs'))

test.each([
  [null, 50],
  ['45', 45],
  [' 45 steps', 45],
  ['5', 10],
  ['500', 200],
  ['many', 50],
])('a stored iteration cap %j reads as %i', (stored, cap) => {
  if (stored !== null) setAppPref('computer_use_iteration_cap', stored)
  expect(getCuIterationCap()).toBe(cap)
})

test.each([
  [12.5, 13],
  [3, 10],
  [Infinity, 200],
  [Number.NaN, 50],
])('an iteration cap of %d is set as %i', (asked, cap) => {
  expect(setCuIterationCap(asked)).toBe(cap)
  expect(getCuIterationCap()).toBe(cap)
})

test('only who has switched computer use off has refused it', () => {
  expect(isComputerUseRefused()).toBe(false)
  for (const isOn of [true, false]) {
    setComputerUseEnabled(isOn)
    expect([getComputerUseEnabled(), isComputerUseRefused()]).toEqual([isOn, !isOn])
  }
})

test('the voice mode alone decides what is switched on, and fields that are not known survive', () => {
  const defaults = getVoiceConfig()
  expect(defaults).toMatchObject({ voiceMode: 'off', voiceEnabled: false, voiceCharacterId: 'nova' })

  setAppPref('voice_config', '{"voiceMode":"ptt","wakeEnabled":true,"later":1}')
  const pushToTalk = { voiceMode: 'ptt', voiceEnabled: true, pttEnabled: true, wakeEnabled: false }
  setVoiceConfig({ voiceEnabled: false, sttProviderId: 'ears', voiceMode: undefined })
  expect(getVoiceConfig()).toEqual({ ...defaults, ...pushToTalk, sttProviderId: 'ears', later: 1 })

  setVoiceConfig({ voiceMode: 'off' })
  expect(getVoiceConfig()).toMatchObject({ voiceEnabled: false, pttEnabled: false, sttProviderId: 'ears' })
})

test.each(['', '{"cut', 'null', '"text"', '[1]'])(
  'unreadable settings %j count as none until a change',
  text => {
    for (const key of ['voice_config', 'meeting_config', 'search_config', 'control_config'])
      setAppPref(key, text)
    expect(getVoiceConfig()).toMatchObject({ voiceMode: 'off', bargeInEnabled: false })
    expect(getMeetingConfig()).toEqual({ replyMode: 'speak' })
    expect(getSearchConfig()).toEqual({ searchProviderId: null })
    expect(getControlConfig()).toEqual({ recordingMode: 'off', retentionDays: 7 })

    setMeetingConfig({ replyMode: 'text' })
    setSearchConfig({ searchProviderId: 'finder' })
    setControlConfig({ retentionDays: 30 })
    expect(getMeetingConfig()).toEqual({ replyMode: 'text' })
    expect(getSearchConfig()).toEqual({ searchProviderId: 'finder' })
    expect(getControlConfig()).toEqual({ recordingMode: 'off', retentionDays: 30 })
  },
)

test('the chief keeps its name and its agent, and new seed answers replace all earlier ones', () => {
  const fresh = getChiefConfig()
  expect(fresh).toMatchObject({ agentId: null, agentName: 'Kaelo', seedAnswers: {}, inAppControl: true })

  saveChiefConfig({ agentId: 'a', seedAnswers: { q1: 'x', q2: 'y' }, inAppControl: false })
  saveChiefConfig({ agentId: null, agentName: 'Bob', personality: null, seedAnswers: { q3: 'z' } })
  const changed = { agentId: 'a', seedAnswers: { q3: 'z' }, inAppControl: false }
  expect(getChiefConfig()).toEqual({ ...fresh, ...changed })
  expect(db.get('SELECT agent_name FROM chief_config')).toEqual({ agent_name: 'Kaelo' })

  saveHrConfig({ agentId: 'h', agentName: 'Iris', onboardingComplete: true })
  saveHrConfig({ agentId: null, agentName: null, onboardingComplete: false })
  expect(getHrConfig()).toMatchObject({ agentId: 'h', agentName: 'Iris', onboardingComplete: false })
})

test('without their rows the chief and the HR agent fail, and the memory manager has values to go on with', () => {
  db.exec('DELETE FROM chief_config; DELETE FROM hr_config; DELETE FROM memory_manager_config')
  const missing = 'singleton missing — runMigrations() not called'
  expect(getChiefConfig).toThrow(`chief_config ${missing}`)
  expect(() => saveChiefConfig({ agentId: 'a' })).toThrow(`chief_config ${missing}`)
  expect(getHrConfig).toThrow(`hr_config ${missing}`)
  expect(getMemoryManagerConfig()).toMatchObject({ agentName: 'Dadoz', onboardingComplete: false })
  db.exec('INSERT INTO memory_manager_config DEFAULT VALUES')
})

test('pages save what the memory manager has, one field at a time, and learn when it can not be saved', async () => {
  const before = getMemoryManagerConfig()
  const patch = { memoryPolicy: 'Keep it short.', id: 'other' }
  expect(await request('memoryManager:saveConfig', patch)).toEqual({ ok: true })
  const nameless = { agentName: 7 } as unknown as { agentName: string }
  expect(await request('memoryManager:saveConfig', nameless)).toMatchObject({ ok: false })
  const saved = await request('memoryManager:getConfig')
  expect(saved).toEqual({ ...before, memoryPolicy: 'Keep it short.' })

  await request('prefs:setAppPref', 'key', 'one')
  await request('prefs:setAppPref', 'key', 'two')
  await expect(request('prefs:setAppPref', 'key', null as unknown as string)).rejects.toThrow()
  expect([getAppPref('key'), await request('prefs:getAppPref', 'none')]).toEqual(['two', null])
})
