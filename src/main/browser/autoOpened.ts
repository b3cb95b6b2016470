import { hostOf } from './sites.ts'

const MEMORY_MS = 15_000

/** When a page of a site was last opened unasked. */
const opened = new Map<string, number>()

export function markAutoOpened(url: string, now = Date.now()): void {
  for (const [host, time] of opened) if (now - time > MEMORY_MS) opened.delete(host)
  const host = hostOf(url)
  if (host) opened.set(host, now)
}

export function wasRecentlyAutoOpened(url: string, now = Date.now()): boolean {
  const time = opened.get(hostOf(url) ?? '')
  return time !== undefined && now - time <= MEMORY_MS
}
