import { useEffect } from 'react'
import { type Reading, useRequest } from '../../shared/index.ts'

/** A request that is made again whenever a rule, a standing approval or the switch of computer use changes. */
export function useGoverned<T>(ask: () => Promise<T>): Reading<T> {
  const reading = useRequest(ask)
  const { again } = reading
  useEffect(
    () =>
      window.tavik.ui.onStateChanged(({ domain }) => {
        if (domain === 'governance') void again()
      }),
    [again],
  )
  return reading
}
