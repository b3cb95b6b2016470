/*
 * Rates each candidate by the share of the query's telling words found in its name and slug, and
 * lets the best share choose the route: track-a from one half, both for anything above zero,
 * otherwise track-b. The troubles only matter at zero, where they change the reason but not the
 * route.
 */
import type { AcquisitionCandidate, AcquisitionTriage } from '../../../contract/index.ts'
import { fold, isMentioned, isTelling, wordsOf } from '../../frame/text/index.ts'

const STOP_WORDS = ['teach', 'learn', 'expert', 'agent', 'create', 'skill', 'make', 'become', 'about', 'with']
const COVERED = 0.5

/** What has gone wrong in a search. */
interface Troubles {
  /** How many matches could not be read. */
  readonly unfetchable: number
  /**
   * Looked at before `unfetchable`, so its reason wins if both apply.
   */
  readonly isUnsearched: boolean
}

/** Says how well the candidates fit, by how many of the query's words are in their names. */
export function triageOf(
  query: string,
  candidates: readonly Pick<AcquisitionCandidate, 'name' | 'slug'>[],
  { unfetchable, isUnsearched }: Troubles,
): AcquisitionTriage {
  const wanted = [...new Set(wordsOf(fold(query)))].filter(
    word => isTelling(word) && !STOP_WORDS.includes(word),
  )
  const coverages = candidates.map(({ name, slug }) => {
    const words = fold(`${name} ${slug}`)
    // Dividing by 1 when no word is left gives 0 instead of NaN.
    return wanted.filter(word => isMentioned(word, words)).length / (wanted.length || 1)
  })
  // The 0 is for an empty list, whose maximum would be -Infinity.
  const best = Math.max(0, ...coverages)
  // Two of three words give 0.67 and 67%.
  const coverageScore = Math.round(best * 100) / 100
  const percent = Math.round(best * 100)
  if (best >= COVERED) {
    const reason = `catalog covers it (best candidate matches ${percent}% of the query terms)`
    return { route: 'track-a', coverageScore, reason }
  }
  if (best > 0) {
    const reason = `partial coverage (${percent}%) — Track A for what exists, Track B education on the delta`
    return { route: 'both', coverageScore, reason }
  }
  if (isUnsearched)
    return { route: 'track-b', coverageScore, reason: 'the skill catalog could not be searched' }
  const found =
    candidates.length === 0 && unfetchable > 0
      ? `${unfetchable} catalog match${unfetchable === 1 ? '' : 'es'} could not be fetched for review`
      : 'no catalog skill covers this'
  return { route: 'track-b', coverageScore, reason: `${found} — Track B curriculum sourcing applies` }
}
