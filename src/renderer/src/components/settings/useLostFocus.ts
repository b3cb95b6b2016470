import { type RefObject, useEffect } from 'react'

/**
 * Takes the focus when what had it is gone from the page, as the button of a removed row is. Looked at when the
 * component mounts and whenever `change` does.
 */
export function useLostFocus(ref: RefObject<HTMLElement | null>, change?: unknown): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the change is what may have taken the focus along
  useEffect(() => {
    if (document.activeElement !== document.body) return
    const heir = ref.current?.querySelector<HTMLElement>('select, input') ?? ref.current
    heir?.focus()
  }, [ref, change])
}
