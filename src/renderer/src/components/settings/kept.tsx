import { createContext, type ReactNode, useCallback, useContext, useState } from 'react'

type Change<T> = T | ((last: T) => T)

interface KeptState {
  readonly values: Readonly<Record<string, unknown>>
  change(name: string, next: (last: unknown) => unknown): void
}

const KeptContext = createContext<KeptState | null>(null)

/** Stores the values of `useKept` for as long as the drawer is open. */
export function KeepState({ children }: { children: ReactNode }) {
  const [values, setValues] = useState<KeptState['values']>({})
  const change = useCallback<KeptState['change']>(
    (name, next) => setValues(last => ({ ...last, [name]: next(last[name]) })),
    [],
  )
  return <KeptContext value={{ values, change }}>{children}</KeptContext>
}

/**
 * As `useState`, but the value is kept while the user looks at another tab. For half-filled forms and running tests.
 */
export function useKept<T>(name: string, initial: T): [T, (next: Change<T>) => void] {
  const kept = useContext(KeptContext)
  if (!kept) throw new Error('useKept is for the parts of the settings drawer.')
  const { values, change } = kept
  const value = name in values ? (values[name] as T) : initial
  // The initial value may be made anew at each render, and is the same each time.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  const set = useCallback(
    (next: Change<T>) =>
      change(name, last => {
        const before = last === undefined ? initial : (last as T)
        return typeof next === 'function' ? (next as (last: T) => T)(before) : next
      }),
    [name, change],
  )
  return [value, set]
}
