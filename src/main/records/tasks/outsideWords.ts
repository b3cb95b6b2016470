import { createHash } from 'node:crypto'
import { getAppPref, setAppPref } from '../../frame/storage/index.ts'

/**
 * The requests in which the chief has repeated what strangers wrote, as marks that don't show their words. Its flows type
 * them as the user would, and a task can be tried again after a restart.
 */
const REQUESTS = 'requests_with_outside_words'
const MOST_KEPT = 500

const listMarks = (): string[] => JSON.parse(getAppPref(REQUESTS) || '[]')

const markOf = (request: string): string =>
  createHash('sha256').update(request.trim()).digest('base64url').slice(0, 16)

export function noteOutsideWords(request: string): void {
  const mark = markOf(request)
  const marks = [...listMarks().filter(each => each !== mark), mark]
  setAppPref(REQUESTS, JSON.stringify(marks.slice(-MOST_KEPT)))
}

export const hasOutsideWords = (request: string): boolean => listMarks().includes(markOf(request))
