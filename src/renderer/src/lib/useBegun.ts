import { useEffect } from 'react'

interface Begun<T> {
  /** The name under which it is stored. */
  readonly name: string
  /** What the user has begun and not finished; null if there is nothing. */
  now(): T | null
  resume(begun: T): void
  follow(tell: () => void): unknown
}

const resumed = new Map<string, Promise<void>>()

/** Stores what the user has begun, and brings it back after the next start. Each workspace has its own. */
export function useBegun<T>(begun: Begun<T>): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for the page's life
  useEffect(() => void resumeBegun(begun), [])
}

/** As `useBegun`, for callers that have to wait until it is back. Changes are stored from then on. */
export function resumeBegun<T>(begun: Begun<T>): Promise<void> {
  const { name } = begun
  const underWay =
    resumed.get(name) ??
    recall(begun).catch(error => {
      resumed.delete(name)
      console.warn(`[Begun] ${name} lasts only as long as this page:`, error)
    })
  resumed.set(name, underWay)
  return underWay
}

/** The workspace's folder. After a move, all that was begun in the former one is kept for this one. */
async function findRoot(): Promise<string> {
  const { activeRoot, workspaces } = await window.tavik.workspaces.list()
  const begunIn = (root: string) => Object.keys(localStorage).filter(place => place.endsWith(`:${root}`))
  // Only then is the former folder looked at: its drive can be slow to answer.
  const isElsewhere = workspaces.some(({ root }) => root !== activeRoot && begunIn(root).length > 0)
  const former = isElsewhere && (await window.tavik.workspaceFs.formerFolder())
  if (!former) return activeRoot
  for (const place of begunIn(former)) {
    const begun = localStorage.getItem(place) ?? ''
    // There may be no room for it twice.
    localStorage.removeItem(place)
    // What was begun here since then is newer.
    localStorage[place.slice(0, -former.length) + activeRoot] ??= begun
  }
  return activeRoot
}

/** It stays the same for the page's life: the next start takes over what is begun after a move. */
let root = ''

async function recall<T>({ name, now, resume, follow }: Begun<T>): Promise<void> {
  root ||= await findRoot()
  const place = `tavik:${name}:${root}`
  let kept = localStorage.getItem(place)
  const keep = () => {
    const begun = now()
    const text = begun === null ? null : JSON.stringify(begun)
    if (text === kept) return
    kept = text
    if (text === null) return localStorage.removeItem(place)
    try {
      localStorage.setItem(place, text)
    } catch (error) {
      console.warn(`[Begun] ${name} is too long to be kept:`, error)
    }
  }
  if (kept && now() === null) resume(JSON.parse(kept))
  follow(keep)
  keep()
}
