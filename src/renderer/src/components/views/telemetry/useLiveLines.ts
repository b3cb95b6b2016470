import { useEffect, useState } from 'react'
import { cutSentences } from '../../../lib/sentences.ts'
import { liveTexts } from '../../task/liveTexts.ts'
import { useWork } from '../../work/work.ts'

/** As much of a text's end as one sentence needs. */
const ENOUGH = 600

/** The last full sentence that each running task has written, renewed at a pace that one can read. */
export function useLiveLines(): ReadonlyMap<string, string> {
  const [lines, setLines] = useState<ReadonlyMap<string, string>>(new Map())
  const isWriting = useWork().running > 0

  useEffect(() => {
    if (!isWriting) return
    const timer = setInterval(() => {
      setLines(last => {
        if (liveTexts.size === 0) return last.size === 0 ? last : new Map()
        return new Map([...liveTexts].map(([id, text]) => [id, lastSentence(text) ?? last.get(id) ?? '']))
      })
    }, 1000)
    return () => clearInterval(timer)
  }, [isWriting])

  return lines
}

/** Without the marks that format it. What was cut off at the beginning is no sentence, nor is a row of a table. */
function lastSentence(text: string): string | undefined {
  const { sentences } = cutSentences(text.slice(-ENOUGH))
  const whole = text.length <= ENOUGH ? sentences : sentences.slice(1)
  return whole.findLast(each => /^[^|]*\p{L}/u.test(each))?.replace(/^[#>*\-\s\d.]+(?=\S)|[*`]+/g, '')
}
