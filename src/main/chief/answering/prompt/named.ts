import { withoutMarks } from '../../../../contract/workOf.ts'
import { fold, isTelling, wordsOf } from '../../../frame/text/index.ts'

/** A short word says something if it is a name, such as “Bob” or “Rom”. Any first word has a capital. */
const tellingIn = (text: string) => {
  const words = wordsOf(withoutMarks(text)).filter(
    (word, index) => isTelling(word) || (index > 0 && /^\p{Lu}/u.test(word)),
  )
  return [...new Set(words.map(fold))]
}

/** Whether words that are no names may have a capital, too, as in German: “Uhr” or “Tag” says nothing. */
const hasManyCapitals = (text: string) =>
  wordsOf(withoutMarks(text)).some((word, index) => index > 0 && isTelling(word) && /^\p{Lu}/u.test(word))

/** Long words may have other endings. */
const isSame = (one: string, other: string) =>
  one === other || (isTelling(one) && isTelling(other) && (one.startsWith(other) || other.startsWith(one)))

/**
 * Tells whether a short text is about something that was named in what people said: half of its telling words were, or two
 * of them, in one line. Over many lines, ordinary words would name nearly everything.
 */
export function namedIn(said: string): (text: string) => boolean {
  const lines = said.split('\n').map(tellingIn)
  return text => {
    const words = tellingIn(text)
    const naming = hasManyCapitals(text) ? words.filter(isTelling) : words
    return lines.some(heard => {
      const named = naming.filter(word => heard.some(each => isSame(each, word)))
      return named.length > 0 && named.length >= Math.min(2, words.length / 2)
    })
  }
}
