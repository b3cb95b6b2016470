import { useEffect, useState } from 'react'
import { cutSentences } from '../../lib/sentences.ts'

export interface MonologueLine {
  readonly id: number
  readonly text: string
}

type Phase = 'hidden' | 'visible' | 'fading'

const MAX_LINES = 14
const REST_MS = 1500
const FADE_MS = 400

/**
 * The thoughts of a model about a task, line by line. They vanish when the model has finished, or when another task is
 * shown.
 */
export function useMonologue(taskId: string | null) {
  const [lines, setLines] = useState<readonly MonologueLine[]>([])
  const [phase, setPhase] = useState<Phase>('hidden')

  useEffect(() => {
    let fade: ReturnType<typeof setTimeout> | undefined
    const hide = () => {
      setPhase('hidden')
      setLines([])
    }
    const fadeOut = () => {
      clearTimeout(fade)
      fade = setTimeout(() => {
        setPhase(last => (last === 'visible' ? 'fading' : last))
        fade = setTimeout(hide, FADE_MS)
      }, REST_MS)
    }
    const stopFading = () => clearTimeout(fade)
    if (taskId === null) {
      fadeOut()
      return stopFading
    }

    hide()
    let buffer = ''
    let count = 0
    const add = (texts: readonly string[]) => {
      const added = texts.map(text => ({ id: count++, text }))
      if (added.length > 0) setLines(last => [...last, ...added].slice(-MAX_LINES))
    }
    const unsubscribe = window.tavik.onThinkingStream(({ taskId: id, chunk, done }) => {
      if (id !== taskId) return
      if (done) {
        const rest = buffer.trim()
        if (rest) add([rest])
        buffer = ''
        return fadeOut()
      }
      // The model can think again after it has used a tool, so the lines stay.
      stopFading()
      setPhase('visible')
      const { sentences, rest } = cutSentences(buffer + chunk)
      buffer = rest
      add(sentences)
    })
    return () => {
      unsubscribe()
      stopFading()
    }
  }, [taskId])

  return { lines, phase }
}
