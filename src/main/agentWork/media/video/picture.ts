import type { ArtifactSummary } from '../../../../contract/index.ts'
import { fold, isMentioned, wordsOf } from '../../../frame/text/index.ts'

const WORD = "[\\p{L}\\p{N}'-]+"
/** Speaks of something that is there already. “A fox” is a new one. */
const KNOWN = "(?:this|that|the|my|our|\\p{L}+'s)"
/** Says that something is a picture, and not what it shows. */
const PICTURE = '(?:image|picture|photo|drawing|illustration|artwork|graphic)'

const SPOKEN_OF = `${KNOWN} (?:${WORD} ){0,2}(?:${PICTURE}(?: of(?: ${WORD}){1,3})?|logo|icon)(?!\\p{L})`
/** What makes its object move: after “make our logo”, any word can say how. */
const MOVES = '(?:animate|make|let|have|turn|bring|use|take)'
/** What can follow such a picture elsewhere. Before another word only a logo is one: our photo studio, the icon hotel. */
const AFTER =
  '(?<=logo)|(?! \\p{L})|(?= (?:\\p{L}+ing|of|from|in|into|to|on|with|by|and|or|as|at|for|so|but|that|which|where|while|when|then|is)(?!\\p{L}))'

/** “This picture”, “our new logo”, “the drawing of the fox”, “image to video”. */
const SURELY = new RegExp(
  `(?<!\\p{L})(?:(?<=${MOVES} )${SPOKEN_OF}|${SPOKEN_OF}(?:${AFTER})|` +
    `${PICTURE}(?= (?:in)?to (?:a )?video)|(?<=video from )${PICTURE})`,
  'u',
)
/**
 * What stands before “the photo” where that is a part of the scene: somebody who does something, as in “The girl looks at
 * the photo”. What is in a picture, or comes from it, is to be seen moving, as is what the camera does with it, or a film
 * “showing the photo”.
 */
const SCENE = new RegExp(
  `(?:^|[,:.] |\\b(?:of|about|where|which|show) )(?:an?|the|two|s?he|they) ` +
    `(?!(?:${WORD} ){0,2}(?:camera|video|clip|pan|zoom) )[^.:!?\n]{0,200}` +
    `(?<!\\b(?:in|into|through|from|of|on|over|across|around|with|is|(?:featur|includ|show|us)ing|${MOVES}) )$`,
  'u',
)
/** “This” or “the fox”, if it is to be animated. How to bring a garden back to life is another question. */
const PERHAPS = new RegExp(
  `(?<=\\banimate |\\bbring (?=.*(?<!back) to life))(?:(?:this|that|it)(?!\\p{L})|${KNOWN}(?: ${WORD}){1,2})`,
  'u',
)
const NAMELESS = new RegExp(`^(?:this|that|it|the|my|our|of|to|life|${PICTURE})$`)

type Picture = Pick<ArtifactSummary, 'agentId' | 'agentName' | 'taskText'>

/**
 * The picture that a request for a video wants to see moving, among those that there are, the newest first: the one that
 * it names, or else the newest of its agent. Null if that isn't there, and undefined if the request speaks of none.
 */
export function pictureMeant<P extends Picture>(
  request: string,
  pictures: readonly P[],
  agentId?: string,
): P | null | undefined {
  const text = fold(request)
  const found = SURELY.exec(text)
  const sure = found?.[0]
  const isInScene =
    sure !== undefined && /^the (?!.*(?:icon|logo)$)/.test(sure) && SCENE.test(text.slice(0, found?.index))
  const meant = sure ?? PERHAPS.exec(text)?.[0]
  if (!meant) return undefined
  const names = wordsOf(meant).filter(word => !NAMELESS.test(word))
  const isOwn = (picture: P) => !agentId || picture.agentId === agentId
  /** How much of the names a picture has in the words that it was made from. */
  const sharedWith = ({ agentName, taskText }: P) => {
    const about = fold(`${agentName} ${taskText}`)
    return names.filter(name => isMentioned(name, about)).join('').length
  }
  const ownFirst = pictures.toSorted((a, b) => Number(isOwn(b)) - Number(isOwn(a)))
  const [best] = ownFirst
    .map(picture => ({ picture, shared: sharedWith(picture) }))
    .toSorted((one, other) => other.shared - one.shared)
  if (best && best.shared > 0) return best.picture
  if (isInScene || (!sure && names.length > 0)) return undefined
  return ownFirst.find(picture => isOwn(picture) || names.length === 0) ?? null
}
