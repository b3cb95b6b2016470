import { useEffect } from 'react'

interface Begun<T> {
  /** Where it is kept. */
  readonly name: string
  /** What the user has written and not finished, or null. */
  now(): T | null
  resume(begun: T): void
  follow(tell: () => void): unknown
}

const resumed = new Map<string, Promise<void>>()

/** What the user has begun is there again after the application was closed. Each workspace has its own. */
export function useBegun<T>(begun: Begun<T>): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for the page's life
  useEffect(() => void resumeBegun(begun), [])
}

/** The same for whoever has to wait until it is there. From then on, changes are kept. */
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

async function recall<T>({ name, now, resume, follow }: Begun<T>): Promise<void> {
  const place = `tavik:${name}:${(await window.tavik.workspaces.list()).activeRoot}`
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
