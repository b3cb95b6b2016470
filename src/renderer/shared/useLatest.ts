import { useLayoutEffect, useRef } from 'react'

/** Holds what the last render was given, for code that runs later. */
export function useLatest<T>(value: T): { readonly current: T } {
  const latest = useRef(value)
  useLayoutEffect(() => {
    latest.current = value
  })
  return latest
}
