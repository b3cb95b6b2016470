import { useEffect } from 'react'
import { DEFAULT_WS_ID } from '../../../../contract/workspace.ts'
import { useLatest, useRequest } from '../../../shared/index.ts'

const CHANGED = 'tavik:connections-changed'

/** Tells everything that shows the connected accounts that one was added, tested, changed or removed. */
export const notifyConnectionsChanged = (): void => void window.dispatchEvent(new Event(CHANGED))

/** The connected accounts. They are read again after each change, also one that was made over this part of the window. */
export function useAccounts() {
  const accounts = useRequest(() => window.tavik.platforms.list(DEFAULT_WS_ID))
  const latest = useLatest(accounts.again)
  useEffect(() => {
    const readAgain = () => void latest.current()
    window.addEventListener(CHANGED, readAgain)
    return () => window.removeEventListener(CHANGED, readAgain)
  }, [latest])
  return accounts
}
