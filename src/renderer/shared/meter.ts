import type { LevelEvent } from '../../contract/index.ts'

const BANDS = 18
/** What is quieter counts as silence. */
const SILENCE_RMS = 0.01
const EVERY_MS = 100
/** The size of the sound analysers that a meter reads. */
export const SPECTRUM_SIZE = 256

export const SILENT: LevelEvent = { active: false, bands: [], freqHz: 0, gainDb: Number.NEGATIVE_INFINITY }

/** How loud a spectrum is, given as an analyser gives it: a byte for each frequency, the lowest first. */
export function levelsOf(spectrum: Uint8Array, sampleRate: number): LevelEvent {
  const width = Math.floor(spectrum.length / BANDS)
  const heard = spectrum.subarray(0, width * BANDS)
  const rms = Math.sqrt(heard.reduce((sum, value) => sum + (value / 255) ** 2, 0) / heard.length)
  if (!(rms > SILENCE_RMS)) return SILENT
  const bands = Array.from(
    { length: BANDS },
    (_, band) => Math.max(...heard.subarray(band * width, (band + 1) * width)) / 255,
  )
  const strongest = heard.indexOf(Math.max(...heard))
  return {
    active: true,
    bands,
    freqHz: ((strongest / spectrum.length) * sampleRate) / 2,
    gainDb: 20 * Math.log10(rms),
  }
}

/**
 * Reports ten times a second how loud it is, from `start` until `isOver`. Of a silence, only the beginning is reported.
 * While `isOther` holds, the sound isn't the one to be measured, and counts as silence.
 */
export function createMeter(
  isOver: () => boolean,
  report: (levels: LevelEvent) => void,
  isOther = () => false,
) {
  let timer: ReturnType<typeof setInterval> | undefined
  let wasActive = false
  return {
    start(analyser: AnalyserNode): void {
      if (timer !== undefined) return
      const spectrum = new Uint8Array(analyser.frequencyBinCount)
      timer = setInterval(() => {
        analyser.getByteFrequencyData(spectrum)
        const levels = isOver() || isOther() ? SILENT : levelsOf(spectrum, analyser.context.sampleRate)
        if (levels.active || wasActive) report(levels)
        wasActive = levels.active
        if (!isOver()) return
        clearInterval(timer)
        timer = undefined
      }, EVERY_MS)
    },
  }
}
