import { useSyncExternalStore } from 'react'

/** One value for the whole page: any part can set it, and the views that use it follow. */
export function createValue<T>(initial: T) {
  let value = initial
  const followers = new Set<() => void>()
  const follow = (tell: () => void) => {
    followers.add(tell)
    return () => followers.delete(tell)
  }
  return {
    follow,
    get: (): T => value,
    set(next: T): void {
      value = next
      for (const tell of followers) tell()
    },
    useValue: (): T => useSyncExternalStore(follow, () => value),
  }
}
