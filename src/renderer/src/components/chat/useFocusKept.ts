import { type RefObject, useEffect } from 'react'

/** When the control that has the focus goes, or can't be used any more, the message field takes it over. */
export function useFocusKept(
  chat: RefObject<HTMLElement | null>,
  field: RefObject<HTMLElement | null>,
): void {
  useEffect(() => {
    const element = chat.current
    if (!element) return
    let last: HTMLElement | null = null
    const follow = ({ target }: FocusEvent) => {
      last = target instanceof HTMLElement && element.contains(target) ? target : null
    }
    const look = () => {
      if (!last || last === field.current || canHold(last)) return
      const { activeElement } = document
      const isLost = activeElement === last || activeElement === document.body
      // A dialog over the page keeps the focus inside.
      if (isLost && !document.querySelector('[aria-modal=true]'))
        field.current?.focus({ preventScroll: true })
    }
    const observer = new MutationObserver(look)
    observer.observe(element, {
      subtree: true,
      childList: true,
      attributeFilter: ['disabled', 'hidden', 'data-away'],
    })
    document.addEventListener('focusin', follow)
    return () => {
      observer.disconnect()
      document.removeEventListener('focusin', follow)
    }
  }, [chat, field])
}

const canHold = (element: HTMLElement) =>
  element.isConnected &&
  !element.matches(':disabled') &&
  element.checkVisibility?.({ visibilityProperty: true }) !== false
