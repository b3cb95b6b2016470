import { useEffect } from 'react'

interface Begun<T> {
  /** Where it is kept. */
  readonly name: string
  /** What the user has written and not finished, or null. */
  now(): T | null
  resume(begun: T): void
  follow(tell: () => void): unknown
}

const recalled = new Set<string>()

/** What the user has begun is there again after the application was closed. Each workspace has its own. */
export function useBegun<T>(begun: Begun<T>): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for the page's life
  useEffect(() => {
    if (recalled.has(begun.name)) return
    recalled.add(begun.name)
    recall(begun).catch(error => {
      recalled.delete(begun.name)
      console.warn(`[Begun] ${begun.name} lasts only as long as this page:`, error)
    })
  }, [])
}

async function recall<T>({ name, now, resume, follow }: Begun<T>): Promise<void> {
  const place = `tavik:begun:${name}:${(await window.tavik.workspaces.list()).activeRoot}`
  const stored = localStorage.getItem(place)
  const keep = () => {
    const begun = now()
    if (begun === null) return localStorage.removeItem(place)
    try {
      localStorage.setItem(place, JSON.stringify(begun))
    } catch (error) {
      console.warn(`[Begun] ${name} is too long to be kept:`, error)
    }
  }
  if (stored && now() === null) resume(JSON.parse(stored))
  follow(keep)
  keep()
}
