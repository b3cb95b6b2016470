import { useEffect, useState } from 'react'
import { cutSentences } from '../../ticker/sentences.ts'

/** As much of a stream as one sentence needs. */
const KEPT = 600

/** The last full sentence that each running task has written, renewed at a pace that one can read. */
export function useLiveLines(): ReadonlyMap<string, string> {
  const [lines, setLines] = useState<ReadonlyMap<string, string>>(new Map())

  useEffect(() => {
    const texts = new Map<string, string>()
    const unsubscribe = window.tavik.onTaskStream(({ taskId, chunk, done }) => {
      if (done) texts.delete(taskId)
      else texts.set(taskId, ((texts.get(taskId) ?? '') + chunk).slice(-KEPT))
    })
    const timer = setInterval(() => {
      setLines(last => {
        if (texts.size === 0) return last.size === 0 ? last : new Map()
        return new Map([...texts].map(([id, text]) => [id, lastSentence(text) ?? last.get(id) ?? '']))
      })
    }, 1000)
    return () => {
      unsubscribe()
      clearInterval(timer)
    }
  }, [])

  return lines
}

/** Without the marks that format it. What was cut off at the beginning is no sentence. */
export function lastSentence(text: string): string | undefined {
  const { sentences } = cutSentences(text)
  const whole = text.length < KEPT ? sentences : sentences.slice(1)
  return whole.at(-1)?.replace(/^[#>*\-\s\d.]+(?=\S)|[*`]+/g, '')
}
