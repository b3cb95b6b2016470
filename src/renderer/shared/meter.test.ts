/*
 * Feeds levelsOf spectra of 128 bytes: an empty one, one loud only above the bands, and two tones.
 */
import { expect, test } from 'vitest'
import { levelsOf } from './meter.ts'

test('the meter shows what is loud, and where', () => {
  const spectrum = new Uint8Array(128)
  expect(levelsOf(spectrum, 48_000)).toMatchObject({ active: false, bands: [], gainDb: -Infinity })
  // Above the highest band nothing counts.
  spectrum.fill(255, 126)
  expect(levelsOf(spectrum, 48_000).active).toBe(false)

  // Bands are 7 bytes wide: byte 16 falls in band 2, byte 8 in band 1 with 51 / 255 = 0.2.
  spectrum[16] = 255
  spectrum[8] = 51
  const { active, bands, freqHz, gainDb } = levelsOf(spectrum, 48_000)
  expect({ active, freqHz }).toEqual({ active: true, freqHz: 3000 })
  expect(bands).toEqual([0, 0.2, 1, ...Array(15).fill(0)])
  expect(gainDb).toBeCloseTo(20 * Math.log10(Math.sqrt(1.04 / 126)))
})
