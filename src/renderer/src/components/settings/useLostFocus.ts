import { type RefObject, useEffect } from 'react'

/**
 * Gives the focus to an element if what had it has been removed from the page, such as the button of a deleted row.
 * This is checked at the start and whenever `change` changes.
 */
export function useLostFocus(ref: RefObject<HTMLElement | null>, change?: unknown): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the change is what may have taken the focus along
  useEffect(() => {
    if (document.activeElement !== document.body) return
    const heir = ref.current?.querySelector<HTMLElement>('select, input') ?? ref.current
    heir?.focus()
  }, [ref, change])
}
