/*
 * Feeds short sequences of events through the reducer, starting from idle, and checks which source
 * is active at the end. The table covers the precedence of the microphone, the end of either
 * source and the timeout.
 */
import { expect, test } from 'vitest'
import { SILENT } from '../shared/meter.ts'
import { IDLE_METER_SOURCE, type MeterEvent, reduceMeterSource } from './meterSource.ts'

const speaks = (kind: 'mic' | 'tts'): MeterEvent => ({
  kind,
  levels: { ...SILENT, active: true, freqHz: 300 },
})
/**
 * This needs SILENT to be inactive, which the reducer takes as the end of that kind.
 */
const ends = (kind: 'mic' | 'tts'): MeterEvent => ({ kind, levels: SILENT })

test.each<[string, MeterEvent[], string]>([
  ['the chief alone', [speaks('tts')], 'tts'],
  ['the user over the chief', [speaks('tts'), speaks('mic'), speaks('tts')], 'mic'],
  ['the chief, once the user has ended', [speaks('mic'), ends('mic'), speaks('tts')], 'tts'],
  ['the chief, though no microphone is open', [speaks('tts'), ends('mic')], 'tts'],
  ['nobody, once the chief has ended', [speaks('tts'), ends('tts')], 'idle'],
  ['nobody who no longer reports', [speaks('mic'), { kind: 'timeout' }], 'idle'],
])('the meter shows %s', (_, events, active) => {
  expect(events.reduce(reduceMeterSource, IDLE_METER_SOURCE).active).toBe(active)
})
