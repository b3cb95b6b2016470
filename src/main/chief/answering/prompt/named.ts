import { withoutMarks } from '../../../../contract/workOf.ts'
import { fold, isTelling, wordsOf } from '../../../frame/text/index.ts'

const tellingIn = (text: string) => [...new Set(wordsOf(fold(withoutMarks(text))))].filter(isTelling)

/**
 * Tells whether a short text is about something that was named in what people said: half of its telling words were, or two
 * of them. Words may have other endings.
 */
export function namedIn(said: string): (text: string) => boolean {
  const heard = tellingIn(said)
  return text => {
    const words = tellingIn(text)
    const named = words.filter(word => heard.some(each => each.startsWith(word) || word.startsWith(each)))
    return named.length > 0 && named.length >= Math.min(2, words.length / 2)
  }
}
