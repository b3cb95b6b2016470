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

/** A microphone that hears recordings which the test plays. */
export async function openRoom({ page }: AppWindow) {
  const room = await page.evaluateHandle(() => {
    const context = new AudioContext()
    const air = new GainNode(context)
    // Each microphone is a new one, and hears nothing of what was said before it opened.
    navigator.mediaDevices.getUserMedia = async () => {
      const microphone = new MediaStreamAudioDestinationNode(context)
      air.connect(microphone)
      return microphone.stream
    }
    return async (recordings: string[]) => {
      for (const recording of recordings) {
        const bytes = Uint8Array.from(atob(recording), each => each.charCodeAt(0))
        const buffer = await context.decodeAudioData(bytes.buffer)
        const source = new AudioBufferSourceNode(context, { buffer })
        source.connect(air)
        source.start()
        await new Promise(done => source.addEventListener('ended', done))
      }
    }
  })
  return (...names: string[]) =>
    room.evaluate(
      (play, recordings) => play(recordings),
      names.map(name => readFileSync(sound(name), 'base64')),
    )
}
