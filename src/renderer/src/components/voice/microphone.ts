import { createValue } from '../../lib/value.ts'

/** What the microphone is open for, as the title bar says it; null while it is closed. */
export const openMicrophone = createValue<string | null>(null)

const REASONS: Readonly<Record<string, string>> = {
  NotAllowedError:
    'DuvevOV may not use the microphone. Allow it in your system’s privacy settings, then start DuvevOV again.',
  NotFoundError: 'There is no microphone. Connect one, then try again.',
  NotReadableError: 'The microphone can’t be opened. Close the program that uses it, then try again.',
}

/** Opens the microphone. A refusal is a sentence for the user. */
export async function listen(): Promise<MediaStream> {
  try {
    return await navigator.mediaDevices.getUserMedia({ audio: { echoCancellation: true } })
  } catch (error) {
    const { name, message } = error as DOMException
    throw new Error(REASONS[name] ?? `The microphone can’t be opened (${message}).`)
  }
}

/** Closes it again: while nothing listens, nothing is open. */
export function release(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop()
}
