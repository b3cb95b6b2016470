import { isDriven, type RegisteredControl } from '../../../shared/index.ts'

let latest: Promise<unknown> = Promise.resolve()

/** Settles when the user has used the control that was marked last, or when it is gone. */
export const markGone = (): Promise<unknown> => latest

/** Ends each mark after which the user has clicked or typed somewhere: they may have asked for something else since. */
const passedOver = new Set<() => void>()

/**
 * Marks a control that is left to the user. The mark ends when they use it, or when it is removed from the page. It also
 * ends when something is marked that they have asked for later. Otherwise two buttons with the same label could be
 * marked, and the user might press the wrong one.
 */
export function markControl({ id, getEl }: RegisteredControl): void {
  const element = getEl()
  if (!element) return
  for (const end of passedOver) end()
  // A style rule is used, since a long list draws its elements anew each time they come into sight. A mark on the
  // element itself would be lost.
  const rule = document.createElement('style')
  rule.dataset.leftToUser = ''
  const marked = `[data-tvk-control=${JSON.stringify(id)}]`
  rule.textContent = `${marked} {
    box-shadow: 0 0 0 2px var(--amber), 0 0 12px color-mix(in srgb, var(--amber) 50%, transparent) !important;
  }
  ${marked}:enabled { opacity: 1 !important; }`
  const home = element.closest('ul') ?? element.parentElement
  home?.append(rule)
  // Only now, since the view first has to make room for the chat, which would cover the marked control.
  element.scrollIntoView({ block: 'center' })

  const used = new AbortController()
  // Reported a moment later. The letter that the user has typed has to be in the field first, or it would be lost if
  // the page is drawn again.
  latest = new Promise(resolve => used.signal.addEventListener('abort', () => setTimeout(resolve)))
  const end = () => {
    rule.remove()
    passedOver.delete(end)
    used.abort()
  }
  const look = ({ target }: Event) => {
    if (!isDriven()) passedOver.add(end)
    if (target instanceof Element && target.closest(marked)) rule.remove()
    // The user does something else in the view, so that no longer leaves room for the chat.
    else if (target instanceof Element && !target.closest('main')) delete rule.dataset.leftToUser
    if (!rule.isConnected) end()
  }
  for (const use of ['click', 'input'])
    document.addEventListener(use, look, { capture: true, signal: used.signal })
}
