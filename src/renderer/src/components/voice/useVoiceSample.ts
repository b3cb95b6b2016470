/*
 * Asks for a fixed sentence spoken in the chosen voice, plays the answer, and reports through
 * React state whether it is being fetched or played and what went wrong. A ref holds the stop
 * function of the latest clip across renders.
 */
import { useRef, useState } from 'react'
import { messageOf } from '../../../shared/index.ts'

const TEXT = 'Hello, I am your Chief agent.'
const NO_SPEAKER = 'NO_TTS_PROVIDER'

/**
 * Plays a sample of a voice. It plays to its end, even if the user goes elsewhere. `remedy` is what the user can do if
 * no voice is connected.
 */
export function useVoiceSample(remedy = 'Connect one in Settings → Connections.') {
  const [state, setState] = useState<'testing' | 'playing' | null>(null)
  const [error, setError] = useState<string | null>(null)
  const stop = useRef(() => {})

  async function play(voice: string) {
    setState('testing')
    setError(null)
    try {
      const answer = await window.tavik.voice.testTTS(TEXT, voice)
      if (!answer.success) throw new Error(answer.error || 'UNKNOWN_ERROR')
      // The earlier clip is stopped only once new audio has arrived, so it also plays on if the
      // request fails.
      stop.current()
      const clip = clipOf(answer.audioB64, () => setState(null))
      stop.current = clip.stop
      await clip.start()
      setState('playing')
    } catch (error) {
      setState(null)
      const message = messageOf(error)
      setError(message === NO_SPEAKER ? `${message}. No voice is connected. ${remedy}` : message)
    }
  }

  return { isTesting: state === 'testing', isPlaying: state === 'playing', error, play }
}

function clipOf(base64: string, onEnd: () => void) {
  const bytes = Uint8Array.from(atob(base64), character => character.charCodeAt(0))
  const address = URL.createObjectURL(new Blob([bytes], { type: 'audio/mpeg' }))
  const audio = new Audio(address)
  // The address keeps the bytes in memory until it is revoked. Pausing fires no `ended`, so `stop`
  // has to release it as well.
  const release = () => URL.revokeObjectURL(address)
  audio.onended = () => {
    release()
    onEnd()
  }
  return {
    start: () => audio.play(),
    stop() {
      audio.pause()
      release()
    },
  }
}
