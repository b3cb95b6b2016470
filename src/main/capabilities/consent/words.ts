import { fold } from '../../text/index.ts'

const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' })

/** Numbers count whole, and words by their beginnings, so that "lives" is "live". */
const wordsOf = (text: string): string[] =>
  [...segmenter.segment(fold(text))].flatMap(({ segment, isWordLike }) => {
    if (!isWordLike) return []
    return (
      segment
        .match(/\p{N}+|[^\p{N}\p{P}]+/gu)
        ?.map(word => (/\p{N}/u.test(word) ? word : word.slice(0, 4))) ?? []
    )
  })

/** Of other than Latin letters, a word can be short and say much. */
const SAYS_NOTHING = /^(?:[a-z]{1,2}|\p{Script=Hiragana}{1,3})$/u

/** What models add when they put somebody's words in the third person. */
const ADDED = new Set(
  wordsOf(
    `the and for has have his her their that this with from are was who user my lives works called name born wants likes prefers
     der die das den dem des ein eine einen und hat mag will von ist lebt wohnt arbeitet heißt nutzer benutzer anwender
     los las una del que con por son sus vive trabaja llama usuario quiere gusta prefiere
     les une des est son ses qui utilisateur aime veut utente vuole piace os um uma seu usuário quer gosta`,
  ),
)

const tellingIn = (text: string) => wordsOf(text).filter(word => !SAYS_NOTHING.test(word) && !ADDED.has(word))

/** Whether a text says nothing that the user hasn't said. */
export function isSaidIn(text: string, said: readonly string[]): boolean {
  const words = new Set(said.flatMap(wordsOf))
  return tellingIn(text).every(word => words.has(word))
}

/** Whether somebody speaks of a thing: hardly anybody repeats a longer name whole. */
export function isNamedIn(name: string, said: string): boolean {
  const words = new Set(wordsOf(said))
  const parts = tellingIn(name)
  return parts.length > 0 && parts.filter(word => words.has(word)).length * 2 >= parts.length
}
