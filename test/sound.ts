import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { AppWindow } from './window.ts'

/** The path of a recording from `fixture/sound`. */
export const sound = (name: string): string => join(import.meta.dirname, 'fixture/sound', name)

/** Options for `start({ args })` that let the microphone play a recording again and again. */
export const microphone = (name: string): string[] => [
  '--use-fake-device-for-media-stream',
  `--use-file-for-fake-audio-capture=${sound(name)}`,
]

/** A microphone that hears recordings which the test plays. A `radio` plays one softly, again and again. */
export async function openRoom({ page }: AppWindow, { radio }: { readonly radio?: string } = {}) {
  const load = (name: string) => readFileSync(sound(name), 'base64')
  const room = await page.evaluateHandle(async background => {
    const context = new AudioContext()
    const air = new GainNode(context)
    const decode = (recording: string) =>
      context.decodeAudioData(Uint8Array.from(atob(recording), each => each.charCodeAt(0)).buffer)
    const play = (buffer: AudioBuffer, loudness = 1, loop = false) => {
      const source = new AudioBufferSourceNode(context, { buffer, loop })
      source.connect(new GainNode(context, { gain: loudness })).connect(air)
      source.start()
      return new Promise(done => source.addEventListener('ended', done))
    }
    // Every room has some noise.
    const noise = new AudioBuffer({ length: context.sampleRate, sampleRate: context.sampleRate })
    const hiss = Float32Array.from({ length: noise.length }, () => Math.random() - 0.5)
    noise.copyToChannel(hiss, 0)
    void play(noise, 0.0005, true)
    if (background) void play(await decode(background), 0.05, true)
    // Each microphone is a new one, and hears nothing of what was said before it opened.
    navigator.mediaDevices.getUserMedia = async () => {
      const microphone = new MediaStreamAudioDestinationNode(context)
      air.connect(microphone)
      return microphone.stream
    }
    return async (recordings: string[]) => {
      for (const recording of recordings) await play(await decode(recording))
    }
  }, radio && load(radio))
  return (...names: string[]) => room.evaluate((play, recordings) => play(recordings), names.map(load))
}
