import { getAppPref, setAppPref } from '../storage/index.ts'

/** A settings record kept as JSON in one preference. `read` makes it whole from whatever is stored. */
export function jsonPref<Settings extends object>(
  key: string,
  read: (stored: Partial<Settings>) => Settings,
) {
  const get = () => read(parsed(getAppPref(key)))
  return {
    get,
    /** Changes the fields that the patch has, and keeps all others. */
    set(patch: Partial<Settings>): void {
      const carried = Object.entries(patch).filter(([, value]) => value !== undefined)
      setAppPref(key, JSON.stringify(read({ ...get(), ...Object.fromEntries(carried) })))
    },
  }
}

/** The stored settings. If they can't be read, the defaults hold until the next change replaces them. */
function parsed(text: string | null): object {
  try {
    const stored: unknown = JSON.parse(text ?? '{}')
    return typeof stored === 'object' && stored !== null && !Array.isArray(stored) ? stored : {}
  } catch {
    return {}
  }
}
