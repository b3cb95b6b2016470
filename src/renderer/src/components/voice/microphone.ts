import type { VoiceMode } from '../../../../contract/index.ts'
import { createMeter, SPECTRUM_SIZE } from '../../../shared/meter.ts'
import { createValue } from '../../lib/value.ts'

/** How the user wants to use the microphone. */
export const voiceMode = createValue<VoiceMode>('off')

interface Use {
  /** The word that the title bar shows. */
  readonly word: string
  /** Whether the microphone only waits for the wake phrase. */
  readonly isWaiting: boolean
}

/** The use for which the microphone is open; null while it is closed. */
export const openMicrophone = createValue<Use | null>(null)

/** Whether Kaelo hears what the user is saying. */
export const useIsHeard = (): boolean => openMicrophone.useValue()?.isWaiting === false

let uses: readonly Use[] = []

/** Shows that the microphone is open. The function that it returns ends that. */
export function showOpen(word: string, isWaiting = false): () => void {
  const use = { word, isWaiting }
  const show = (next: typeof uses) => {
    uses = next
    openMicrophone.set(next.at(-1) ?? null)
  }
  show([...uses, use])
  return () => show(uses.filter(other => other !== use))
}

export const LOST = 'The microphone is gone. Connect it again to go on.'
/** The same where a recording is kept. What was said before it may have arrived, and would be done twice. */
export const LOST_UNSENT =
  'The microphone is gone, so what you said last wasn’t sent yet. Connect it again to go on.'

export function whenLost(stream: MediaStream, tell: () => void): void {
  for (const track of stream.getTracks()) track.onended = tell
}

const REASONS: Readonly<Record<string, string>> = {
  NotAllowedError:
    'DuvevOV may not use the microphone. Allow it in your system’s privacy settings, then start DuvevOV again.',
  NotFoundError: 'There is no microphone. Connect one, then try again.',
  NotReadableError: 'The microphone can’t be opened. Close the program that uses it, then try again.',
}

/**
 * What is removed from the sound: nothing, what this application plays, or what all applications play, if the system
 * can do that.
 */
export type EchoCancellation = boolean | 'all'

/**
 * Opens the microphone. If that is refused, the error is a sentence for the user. Without `autoGainControl`, the browser
 * turns nothing up, so that what is said further away stays quieter.
 */
export async function openMicrophoneStream(
  echoCancellation: EchoCancellation = true,
  autoGainControl?: false,
): Promise<MediaStream> {
  try {
    return await navigator.mediaDevices.getUserMedia({ audio: { echoCancellation, autoGainControl } })
  } catch (error) {
    const { name, message } = error as DOMException
    throw new Error(REASONS[name] ?? `The microphone can’t be opened (${message}).`)
  }
}

/** Reports how loud the user is. The function that it returns ends that. */
export function tellLevels(stream: MediaStream, isOther = () => false): () => void {
  const context = new AudioContext()
  const analyser = new AnalyserNode(context, { fftSize: SPECTRUM_SIZE })
  new MediaStreamAudioSourceNode(context, { mediaStream: stream }).connect(analyser)
  let isOpen = true
  createMeter(() => !isOpen, window.tavik.voice.micLevels, isOther).start(analyser)
  return () => {
    isOpen = false
    void context.close()
  }
}

/** Closes the microphone, which is only open while something listens. */
export function closeMicrophoneStream(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop()
}
