import { createHash } from 'node:crypto'
import { getAppPref, setAppPref } from '../../frame/storage/index.ts'
import { besideEnvelopes } from '../../frame/text/index.ts'

/**
 * The requests in which the chief has repeated what strangers wrote, as marks that don't show their words. Its flows type
 * them as the user would, and a task can be tried again after a restart. Behind a mark stand the mail addresses in the request that
 * the user hasn't named.
 */
const REQUESTS = 'requests_with_outside_words'
const MOST_KEPT = 500

const listMarks = (): string[] => JSON.parse(getAppPref(REQUESTS) || '[]')

const markOf = (request: string): string =>
  createHash('sha256').update(request.trim()).digest('base64url').slice(0, 16)

export function noteOutsideWords(request: string, unnamed: readonly string[] = []): void {
  const mark = markOf(request)
  const others = listMarks().filter(each => !each.startsWith(mark))
  setAppPref(REQUESTS, JSON.stringify([...others, [mark, ...unnamed].join(' ')].slice(-MOST_KEPT)))
}

/** Whether a request may repeat what strangers wrote. Earlier versions have added a sign to some marks. */
export function hasOutsideWords(request: string): boolean {
  const mark = markOf(request)
  return listMarks().some(each => each.startsWith(mark))
}

/** The mail addresses in a request that the user hasn't named. */
export const unnamedMailsInRequest = (request: string): readonly string[] =>
  listMarks()
    .find(each => each.startsWith(`${markOf(request)} `))
    ?.split(' ')
    .slice(1) ?? []

const NOT_TOLD = '(it repeats what others wrote)'

/** A request for prompts and files that models read as our own words. It leaves out what strangers may have dictated. */
export const ownWordsIn = (request: string): string =>
  hasOutsideWords(request) ? NOT_TOLD : besideEnvelopes(request)
