import { useEffect, useRef } from 'react'
import type { OverlayPrefs } from '../../../contract/index.ts'
import { useLatest } from '../useLatest.ts'
import { useAction, useRequest } from '../useRequest.ts'

/** How the orb looks. A change shows at once, and goes back when it can't be stored. */
export function useOrbPrefs() {
  const { overlay } = window.tavik
  const { value: prefs, error, replace, again } = useRequest(() => overlay.getPrefs())
  const latest = useLatest(prefs)
  const save = useAction((patch: Partial<OverlayPrefs>) => overlay.setPrefs(patch))
  const saving = useRef(0)

  // While a slider is being moved, earlier values come back from the store, and would pull it back.
  useEffect(
    () =>
      overlay.onPrefsChange(stored => {
        if (saving.current === 0) replace(stored)
      }),
    [overlay, replace],
  )

  async function change(patch: Partial<OverlayPrefs>) {
    if (!latest.current) return
    replace({ ...latest.current, ...patch })
    saving.current++
    const answer = await save.run(patch)
    saving.current--
    if ('error' in answer) await again()
    else if (saving.current === 0) replace(answer)
    return answer
  }

  return { prefs, error: save.error ?? error, change }
}
