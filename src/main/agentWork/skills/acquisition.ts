/*
 * Asks all configured sources at the same time for skills that fit a query, and turns what they
 * return into candidates for the user's approval. Each source is searched and read on its own, and
 * its failures are carried in its `Found` instead of being thrown, so one broken source doesn't
 * lose the results of the others. The candidates are then compared with the installed skills,
 * judged by `triageOf`, and stored as an approval set with a message in the conversation. Nothing
 * is installed here.
 */
import type {
  AcquisitionCandidate,
  SkillAcquisitionResult,
  SkillAudit,
  SkillDetail,
  SkillSearchResult,
} from '../../../contract/index.ts'
import { forUser } from '../../frame/errors/index.ts'
import { db } from '../../frame/storage/index.ts'
import { getAgent } from '../../records/agents/index.ts'
import { addAcquisitionSet } from '../../records/approvals/index.ts'
import { eventMessage, insertChiefMessage } from '../../records/conversations/index.ts'
import { listInstalledSkills } from './installed.ts'
import { deriveInstructionSummary } from './skillText.ts'
import { configuredSources, LOCAL_SKILLS_DIR, type SkillSource, whereSkillsLie } from './sources/index.ts'
import { triageOf } from './triage.ts'

/**
 * Counts only skills that were read completely. If the first two of 20 results fail, the next
 * three can still fill the places, after five attempts.
 */
const KEPT_PER_SOURCE = 3
const RESULTS = 20
const SEARCH_MS = 60_000
const TOO_LONG = 'The search has ended after a minute. There may be more skills than it has found.'

/** What a search in one source has found. */
interface Found {
  readonly reviewed: readonly Reviewed[]
  /** How many results could not be read. */
  readonly unfetchable: number
  /**
   * True only if the search itself failed. A source that answered with no results counts as
   * searched.
   */
  readonly isUnsearched: boolean
  /** A sentence that says why there may be more, if that is so. */
  readonly problem?: string
}

interface Reviewed {
  readonly sourceName: string
  readonly result: SkillSearchResult
  readonly detail: SkillDetail
  readonly audits: readonly SkillAudit[]
}

interface Circumstances {
  readonly signal?: AbortSignal
  readonly searchMs?: number
  /** The curricula that wait for the user's decision: they may teach what no skill covers. */
  readonly listProposed?: () => SkillAcquisitionResult['proposedCurricula']
  /** The modules that an agent has failed for good, and whose user hasn't said yet how it goes on. */
  readonly listExhausted?: () => SkillAcquisitionResult['failedModuleRuns']
}

/**
 * Looks for skills that bring a missing ability, and tells the conversation what it found. The user decides on them in
 * the approvals.
 */
export async function runSkillAcquisition(
  sessionId: string,
  query: string,
  agentName: string | null = null,
  { signal, searchMs = SEARCH_MS, listProposed = () => [], listExhausted = () => [] }: Circumstances = {},
): Promise<SkillAcquisitionResult> {
  // Both the time limit and the caller's signal stop the requests, but they end differently. After
  // the time limit, the skills read so far are still used; if the caller aborts, the next check
  // throws and nothing is stored or announced.
  const limit = AbortSignal.any([AbortSignal.timeout(searchMs), ...(signal ? [signal] : [])])
  // The results keep the order of the sources, however fast each one answers. That order decides
  // which of two candidates with one slug is the duplicate, and whose problem is told.
  const found = await Promise.all(configuredSources().map(source => searchIn(source, query, limit)))
  signal?.throwIfAborted()

  const candidates = candidatesOf(found.flatMap(({ reviewed }) => reviewed))
  const coverage = triageOf(query, candidates, {
    unfetchable: found.reduce((sum, { unfetchable }) => sum + unfetchable, 0),
    isUnsearched: found.some(({ isUnsearched }) => isUnsearched),
  })
  const isCovered = coverage.route === 'track-a'
  // Only the first source with a problem is quoted. The hint from `whereSkillsLie` takes its place
  // only if no source had one and the query isn't covered.
  const problem = found.find(({ problem }) => problem)?.problem
  const triage = {
    ...coverage,
    problem: problem ?? (isCovered ? undefined : (whereSkillsLie() ?? undefined)),
  }
  console.log(
    `[Skills] acquisition triage "${query}" → ${candidates.length} candidate(s), route=${triage.route} (coverage=${triage.coverageScore})`,
  )
  // If the query is covered, neither list is asked for, since the candidates are answer enough.
  const proposedCurricula = isCovered ? [] : listProposed().map(({ id, domain }) => ({ id, domain }))
  const failedModuleRuns = isCovered ? [] : listExhausted()
  const result = { query, agentName, candidates, triage, proposedCurricula, failedModuleRuns }
  return { ...result, ...announce(sessionId, result) }
}

/** A query and its first words. Sources find nothing for long ones, so the shorter ones are tried next. */
export function shorterQueries(query: string): string[] {
  // "convert pdf tables to excel" gives the whole query, then "convert pdf tables", then "convert
  // pdf". A query of three words is only shortened to two, and one of two words or fewer is tried
  // just as it is.
  const words = query.trim().split(/\s+/)
  const lengths = [3, 2].filter(length => length < words.length)
  return [...new Set([query, ...lengths.map(length => words.slice(0, length).join(' '))])]
}

async function searchIn(source: SkillSource, query: string, signal: AbortSignal): Promise<Found> {
  const { sourceName } = source
  const reviewed: Reviewed[] = []
  // Once the signal has aborted, an error is most likely its consequence, so the time limit is
  // told instead of the error's own text.
  const why = (error: unknown, what: string) => (signal.aborted ? TOO_LONG : forUser(error, what))
  let results: readonly SkillSearchResult[]
  try {
    results = await firstResults(source, query, signal)
  } catch (error) {
    return {
      reviewed,
      unfetchable: 0,
      isUnsearched: true,
      problem: why(error, `skill search on ${sourceName}`),
    }
  }

  let unfetchable = 0
  let problem: string | undefined
  for (const result of results) {
    if (reviewed.length === KEPT_PER_SOURCE) break
    try {
      const detail = await source.detail(result.id, undefined, signal)
      // The audits are awaited before anything is pushed. A skill whose audits fail is therefore
      // left out and counted as unfetchable, even though its detail was read.
      reviewed.push({ sourceName, result, detail, audits: await source.audits(result.id, signal) })
    } catch (error) {
      problem ??= why(error, `skill candidate ${result.id}`)
      unfetchable++
      // With the signal aborted, the remaining results would fail as well. They are not counted as
      // unfetchable.
      if (signal.aborted) break
    }
  }
  return { reviewed, unfetchable, isUnsearched: false, problem }
}

async function firstResults(source: SkillSource, query: string, signal: AbortSignal) {
  for (const variant of shorterQueries(query)) {
    // Only an empty answer leads to the next shorter query. An error ends the search in this
    // source, and `searchIn` reports it as unsearched.
    const results = await source.search(variant, RESULTS, signal)
    if (results.length === 0) continue
    if (variant !== query) {
      console.log(
        `[Skills] "${query}" found nothing on ${source.sourceName}; "${variant}" found ${results.length}`,
      )
    }
    return results
  }
  return []
}

function candidatesOf(reviewed: readonly Reviewed[]): AcquisitionCandidate[] {
  // Installations whose agent no longer exists are ignored, or a skill could seem present that
  // nobody uses.
  const installed = listInstalledSkills().filter(({ agentId }) => getAgent(agentId))
  return reviewed.map(({ sourceName, result, detail, audits }, index) => {
    const { id, slug } = result
    const { files, hash, missing, pinnedCommit, catalogHashComparison } = detail
    const having = installed.filter(({ skillId }) => skillId === id)
    // The hash tells versions apart. If three agents have the skill and one of them has this hash,
    // `has` is 1 and `hasOther` is 2: the candidate is no duplicate on that account, as it would
    // bring something new to two agents.
    const has = having.filter(skill => skill.hash === hash).length
    const hasOther = having.length - has
    const marker = files.find(({ path }) => path === 'SKILL.md')?.contents
    return {
      ...result,
      sourceName,
      filesHash: hash,
      instructionSummary: deriveInstructionSummary(typeof marker === 'string' ? marker : ''),
      audits,
      pinnedCommit,
      catalogHashComparison,
      fileCount: files.length,
      missing,
      duplicate:
        (has > 0 && hasOther === 0) || reviewed.slice(0, index).some(earlier => earlier.result.slug === slug),
      enables:
        hasOther > 0
          ? `Installed for ${hasOther} agent(s) in another version, which they follow until this one is installed.`
          : has > 0
            ? `Already installed for ${has} agent(s) — adds nothing new there.`
            : `No installed skill covers this; adds '${slug}' guidance the agent lacks today.`,
    }
  })
}

type Outcome = Omit<SkillAcquisitionResult, 'acquisitionSetId' | 'announcement'>

function announce(
  sessionId: string,
  outcome: Outcome,
): Pick<SkillAcquisitionResult, 'acquisitionSetId' | 'announcement'> {
  const { query, candidates, triage } = outcome
  const { length: count } = candidates
  // The path is marked as code, since it can contain signs that have a meaning in formatted text.
  const problem = triage.problem?.replace(LOCAL_SKILLS_DIR, path => `\`${path}\``)
  // The set and its message are written in one transaction, so the conversation doesn't point to a
  // set that was not stored.
  return db.transaction(() => {
    if (count === 0) {
      const announcement = [
        `No catalog candidates could be presented for "${query}" (triage: ${triage.route}).`,
        problem,
      ]
        .filter(Boolean)
        .join(' ')
      // Without candidates there is nothing to decide, so the message carries no event and the id
      // is null.
      insertChiefMessage(sessionId, 'assistant', announcement)
      return { acquisitionSetId: null, announcement }
    }
    // The set comes first, because the event in the message needs its id.
    const id = addAcquisitionSet(sessionId, outcome)
    const said = [
      `I've put ${count} skill candidate${count === 1 ? '' : 's'} for "${query}" in Approvals (triage: ${triage.route}).`,
      triage.route === 'track-b' &&
        !problem &&
        'No catalog skill covers this — Track B sourcing is available from the card.',
      "It's waiting on your decision.",
      problem,
    ]
    const { content, event } = eventMessage({ type: 'acquisition', id }, said.filter(Boolean).join(' '))
    insertChiefMessage(sessionId, 'assistant', content, { event })
    return { acquisitionSetId: id, announcement: content }
  })
}
