import { useEffect } from 'react'
import { type Reading, useRequest } from '../../shared/index.ts'

/** What is read anew whenever a rule, a standing approval or the switch of computer use changes, whoever changes it. */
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
