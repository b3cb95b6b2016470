import { createHash } from 'node:crypto'
import { getAppPref, setAppPref } from '../../frame/storage/index.ts'
import { besideEnvelopes } from '../../frame/text/index.ts'

/**
 * The requests in which the chief has repeated what strangers wrote, as marks that don't show their words. Its flows type
 * them as the user would, and a task can be tried again after a restart.
 */
const REQUESTS = 'requests_with_outside_words'
const MOST_KEPT = 1000

const listMarks = (): string[] => JSON.parse(getAppPref(REQUESTS) || '[]')

/** The fields into which the flows type write each line's end in their own way. */
const markOf = (request: string): string =>
  createHash('sha256').update(request.replace(/\r\n?/g, '\n').trim()).digest('base64url').slice(0, 16)

export function noteOutsideWords(request: string): void {
  const mark = markOf(request)
  const others = listMarks().filter(each => !each.startsWith(mark))
  setAppPref(REQUESTS, JSON.stringify([...others, mark].slice(-MOST_KEPT)))
}

/** Whether a request may repeat what strangers wrote. Earlier versions have added a sign to some marks. */
export function hasOutsideWords(request: string): boolean {
  const mark = markOf(request)
  return listMarks().some(each => each.startsWith(mark))
}

const unseen = (request: string): string => `unseen ${request.trim()}`

/** Notes an order that may do so and that no card has shown to the user. It can also be a workflow's instruction. */
export const noteUnseen = (request: string): void => noteOutsideWords(unseen(request))

/** Earlier versions have noted the new mail addresses of such an order behind its own mark. */
export const isUnseen = (request: string): boolean =>
  hasOutsideWords(unseen(request)) || listMarks().some(each => each.startsWith(`${markOf(request)} `))

const NOT_TOLD = '(it repeats what others wrote)'

/** A request for prompts and files that models read as our own words. It leaves out what strangers may have dictated. */
export const ownWordsIn = (request: string): string =>
  hasOutsideWords(request) ? NOT_TOLD : besideEnvelopes(request)
