/*
 * Searches a public catalogue of skills and fetches their reviews from it, while the files of a
 * skill are read from GitHub. Both kinds of request take one path, which first looks for a recent
 * answer, then waits for its turn and turns a 404 into null. The answers are untyped, so each
 * field is converted or replaced by null before it is passed on.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { SkillAudit, SkillSearchResult } from '../../../../contract/index.ts'
import { address } from '../../../frame/addresses/index.ts'
import { messageOf } from '../../../frame/errors/index.ts'
import { getJson, HttpError } from '../../../frame/http/index.ts'
import { readFromGithub } from './github.ts'
import { keepRecent } from './recent.ts'
import { asPath, type SkillSource, TIMEOUT_MS } from './source.ts'

const MIN_REQUEST_INTERVAL_MS = 1100

/** The public skill catalogue, whose skills lie on GitHub. */
export const remoteCatalogSource: SkillSource = {
  sourceName: 'skill-catalog',

  async search(query, limit, signal) {
    const found = await politeFetchJson(`/api/search?q=${encodeURIComponent(query)}`, signal)
    return listIn(found, 'skills')
      .slice(0, limit)
      .map(({ id, skillId, name, source, installs }): SkillSearchResult => {
        const slug = String(skillId)
        return {
          id: String(id),
          slug,
          name: String(name ?? slug),
          source: String(source),
          installs: typeof installs === 'number' ? installs : null,
        }
      })
  },

  detail: readFromGithub,

  async audits(id, signal) {
    try {
      return listIn(await politeFetchJson(`/api/v1/skills/audit/${asPath(id)}`, signal), 'audits').map(
        auditOf,
      )
    } catch (error) {
      // A stopped request isn't an unreadable review. It has to fail here, or the caller would go
      // on with a result.
      signal?.throwIfAborted()
      // If the reviews can't be read, the skill can be installed all the same.
      return [{ provider: 'audits', status: 'unreadable', summary: messageOf(error) }]
    }
  },
}

const recent = keepRecent<unknown>()
let nextTurn = 0

/** Asks the catalogue, but no more often than it allows. Null for what it doesn't know. */
async function politeFetchJson(path: string, signal?: AbortSignal): Promise<unknown> {
  try {
    return await recent(path, async () => {
      // The turn is taken before the first wait, so calls made together can't get the same one:
      // three at once start after about 0, 1100 and 2200 ms.
      const turn = Math.max(Date.now(), nextTurn)
      nextTurn = turn + MIN_REQUEST_INTERVAL_MS
      await sleep(turn - Date.now(), undefined, { signal })
      return getJson(address('skill-catalogue') + path, {
        service: 'The skill catalogue',
        headers: { 'User-Agent': 'DuvevOV-Skills' },
        timeoutMs: TIMEOUT_MS,
        signal,
      })
    })
  } catch (error) {
    // This is caught outside the memory of recent answers, so a 404 isn't kept and is asked for
    // again next time.
    if (error instanceof HttpError && error.status === 404) return null
    throw error
  }
}

/** The records in a list of an answer. Anything else in it is left out. */
function listIn(answer: unknown, name: string): Readonly<Record<string, unknown>>[] {
  // Object() turns null into an empty object, so an unknown path gives an empty list instead of an
  // exception.
  const list = Object(answer)[name]
  return Array.isArray(list) ? list.filter(each => typeof each === 'object' && each !== null) : []
}

const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null)

const auditOf = ({
  provider,
  status,
  summary,
  riskLevel,
  auditedAt,
}: Readonly<Record<string, unknown>>): SkillAudit => ({
  provider: String(provider),
  status: String(status),
  summary: textOrNull(summary),
  riskLevel: textOrNull(riskLevel),
  auditedAt: textOrNull(auditedAt),
})
