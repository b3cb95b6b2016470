import { useCallback, useSyncExternalStore } from 'react'

/** Records by id. A view follows only the one that it shows, and isn't drawn again when another changes. */
export function createRecords<T>() {
  const records = new Map<string, T>()
  const followers = new Map<string, Set<() => void>>()
  const followersOfAll = new Set<() => void>()

  function followOne(id: string, tell: () => void): () => void {
    const telling = followers.get(id) ?? new Set()
    followers.set(id, telling.add(tell))
    return () => {
      telling.delete(tell)
      if (telling.size === 0 && followers.get(id) === telling) followers.delete(id)
    }
  }

  const changed = (id: string) => {
    for (const tell of [...(followers.get(id) ?? []), ...followersOfAll]) tell()
  }

  return {
    /** Hears of every change. */
    follow: (tell: () => void) => followersOfAll.add(tell),
    get: (id: string): T | undefined => records.get(id),
    ids: (): readonly string[] => [...records.keys()],
    set(id: string, record: T): void {
      records.set(id, record)
      changed(id)
    },
    /** Does nothing when there is no such record, or when it stays as it is. */
    change(id: string, next: (record: T) => T): void {
      const before = records.get(id)
      if (before === undefined) return
      const after = next(before)
      if (after === before) return
      records.set(id, after)
      changed(id)
    },
    delete(id: string): void {
      if (records.delete(id)) changed(id)
    },
    /** Null follows nothing. */
    useRecord(id: string | null): T | undefined {
      // biome-ignore lint/correctness/useExhaustiveDependencies: it is always the same
      const subscribe = useCallback(
        (tell: () => void) => (id === null ? () => {} : followOne(id, tell)),
        [id],
      )
      return useSyncExternalStore(subscribe, () => (id === null ? undefined : records.get(id)))
    },
  }
}
