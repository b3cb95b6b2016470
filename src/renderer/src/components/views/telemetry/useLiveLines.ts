import { useEffect, useState } from 'react'
import { cutSentences } from '../../../lib/sentences.ts'
import { liveTexts } from '../../task/liveTexts.ts'
import { useWork } from '../../work/work.ts'

/** How many characters are read from the end of a text. This is enough for one sentence. */
const ENOUGH = 600

/** By task: the last complete sentence that its agent has written. It changes slowly enough to be read. */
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

/**
 * The last complete sentence of a text, without formatting. If the text was cut, its first sentence isn't complete.
 * Rows of tables are left out.
 */
function lastSentence(text: string): string | undefined {
  const { sentences } = cutSentences(text.slice(-ENOUGH))
  const whole = text.length <= ENOUGH ? sentences : sentences.slice(1)
  return whole.findLast(each => /^[^|]*\p{L}/u.test(each))?.replace(/^[#>*\-\s\d.]+(?=\S)|[*`]+/g, '')
}
