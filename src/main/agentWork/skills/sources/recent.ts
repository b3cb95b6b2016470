const KEPT_MS = 5 * 60_000

/** Keeps what was read for a few minutes, so that nobody is asked twice for the same. A failure isn't kept. */
export function keepRecent<T>() {
  const kept = new Map<string, { readonly at: number; readonly value: T }>()
  return async (key: string, read: () => Promise<T>): Promise<T> => {
    for (const [old, { at }] of kept) if (Date.now() - at >= KEPT_MS) kept.delete(old)
    const found = kept.get(key)
    if (found) return found.value
    const value = await read()
    kept.set(key, { at: Date.now(), value })
    return value
  }
}
