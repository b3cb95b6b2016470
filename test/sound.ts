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
    let microphone = new MediaStreamAudioDestinationNode(context)
    let isThere = true
    // Each microphone is a new one, and hears nothing of what was said before it opened.
    navigator.mediaDevices.getUserMedia = async ({ audio } = {}) => {
      if (!isThere) throw new DOMException('Requested device not found', 'NotFoundError')
      microphone = new MediaStreamAudioDestinationNode(context)
      // Browsers turn up what is quiet, unless they are told not to.
      const gain = new DynamicsCompressorNode(context, { threshold: -60, ratio: 20, attack: 0.5, release: 1 })
      if ((audio as MediaTrackConstraints).autoGainControl === false) air.connect(microphone)
      else air.connect(gain).connect(microphone)
      return microphone.stream
    }
    return {
      async say(recordings: string[]) {
        for (const recording of recordings) await play(await decode(recording))
      },
      unplug(hasOther: boolean) {
        isThere = hasOther
        for (const track of microphone.stream.getTracks()) {
          track.stop()
          track.dispatchEvent(new Event('ended'))
        }
      },
    }
  }, radio && load(radio))
  const say = (...names: string[]) =>
    room.evaluate((there, recordings) => there.say(recordings), names.map(load))
  /** Takes the open microphone away. The computer may have another one. */
  const unplug = ({ hasOther }: { readonly hasOther: boolean }) =>
    room.evaluate((there, isThere) => there.unplug(isThere), hasOther)
  return Object.assign(say, { unplug })
}
