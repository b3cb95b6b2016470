import { withoutMarks } from '../../../../contract/workOf.ts'
import { fold, isTelling, wordsOf } from '../../../frame/text/index.ts'

/** A short word says something if it is a name, such as “Bob” or “Rom”. Any first word has a capital. */
const tellingIn = (text: string) => {
  const words = wordsOf(withoutMarks(text)).filter(
    (word, index) => isTelling(word) || (index > 0 && /^\p{Lu}/u.test(word)),
  )
  return [...new Set(words.map(fold))]
}

/** The long ones among the words with a capital. In German, all nouns have one. */
const nounsIn = (text: string) =>
  wordsOf(withoutMarks(text))
    .filter((word, index) => index > 0 && isTelling(word) && /^\p{Lu}/u.test(word))
    .map(fold)

/** Long words may have other endings. */
const isSame = (one: string, other: string) =>
  one === other || (isTelling(one) && isTelling(other) && (one.startsWith(other) || other.startsWith(one)))

/**
 * Tells whether a short text is about something that was named in what people said: half of its telling words were, or two
 * of them, in one line. Over many lines, ordinary words would name nearly everything.
 */
export function isAboutSomethingIn(said: string): (text: string) => boolean {
  const lines = said.split('\n').map(tellingIn)
  return text => {
    const words = tellingIn(text)
    const nouns = nounsIn(text)
    return lines.some(heard => {
      const isHeard = (word: string) => heard.some(each => isSame(each, word))
      // “Uhr” or “Tag” says nothing, but “Jan” does in “das Angebot für Jan”.
      const naming = nouns.length === 0 || nouns.some(isHeard) ? words : words.filter(isTelling)
      const named = naming.filter(isHeard)
      return named.length > 0 && named.length >= Math.min(2, words.length / 2)
    })
  }
}
