import { fold } from '../../../frame/text/index.ts'

const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' })

/** Four letters, each with its marks. */
const BEGINNING = /^(?:\P{M}\p{M}*){1,4}/u

/** The beginnings of a text's words, so that "lives" is the same as "live". Numbers are compared as a whole. */
const stemsIn = (text: string): string[] =>
  [...segmenter.segment(fold(text))].flatMap(({ segment, isWordLike }) => {
    if (!isWordLike) return []
    return (
      segment
        .match(/\p{N}+|[^\p{N}\p{P}]+/gu)
        ?.map(word => (/\p{N}/u.test(word) ? word : (BEGINNING.exec(word)?.[0] ?? word))) ?? []
    )
  })

/**
 * Words that say nothing by themselves. Not all that are short: a sentence can be made of those, or spelt letter by
 * letter. What turns another one round isn't among them, such as "no".
 */
const SAYS_NOTHING = new Set(
  fold(
    `a i o e y s l d am an as at be by do he if in is it me my of on or so to up us we
     ab da du er es im ja ob um zu al de el en la le lo mi se si su te tu un ya au ce et il je ma ou ta di ed li ao em eu na os
     が は を に へ で と の も や か から まで より です でし す ます まし た て し い いる ある する こと など ね よ な ん だ って さん`,
  ).split(' '),
)

/** What models add when they put somebody's words in the third person. */
const ADDED = new Set(
  stemsIn(
    `the and for has have his her their that this with from are was who user my lives works called name born wants likes prefers
     der die das den dem des ein eine einen und hat mag will von ist lebt wohnt arbeitet heißt nutzer benutzer anwender
     los las una del que con por son sus vive trabaja llama usuario quiere gusta prefiere
     les une des est son ses qui utilisateur aime veut utente vuole piace os um uma seu usuário quer gosta`,
  ),
)

const tellingIn = (text: string) => stemsIn(text).filter(word => !SAYS_NOTHING.has(word) && !ADDED.has(word))

/** Whether a text says nothing that the user hasn't said. */
export function isSaidIn(text: string, said: readonly string[]): boolean {
  const words = new Set(said.flatMap(stemsIn))
  return tellingIn(text).every(word => words.has(word))
}
