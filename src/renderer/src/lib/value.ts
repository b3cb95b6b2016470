import { useSyncExternalStore } from 'react'

/** A value that the whole page shares. Any part can set it, and all views that use it are drawn again. */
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

/** A switch that the page remembers. It is on until the user switches it off. */
export function createSwitch(place: string) {
  const value = createValue(localStorage.getItem(place) !== 'false')
  return {
    useValue: value.useValue,
    set(isOn: boolean): void {
      value.set(isOn)
      localStorage.setItem(place, `${isOn}`)
    },
  }
}

/** A hook for texts that the user has begun, each with the id of what it is about. They outlive a look elsewhere. */
export function createDrafts() {
  const all = createValue<Readonly<Record<string, string>>>({})
  return (id: string) =>
    [all.useValue()[id] ?? '', (text: string) => all.set({ ...all.get(), [id]: text })] as const
}
