import type { RegisteredControl } from '../../../shared/index.ts'

let latest: Promise<unknown> = Promise.resolve()

/** Settled once the control that was marked last has been used, or has gone. */
export const markGone = (): Promise<unknown> => latest

/** Marks a control that was left to the user, until they use it or it goes with what it stands in. */
export function mark({ id, getEl }: RegisteredControl): void {
  const element = getEl()
  if (!element) return
  // A rule outlives the element, which a long list draws anew whenever it comes into sight.
  const rule = document.createElement('style')
  rule.dataset.leftToUser = ''
  const marked = `[data-tvk-control=${JSON.stringify(id)}]`
  rule.textContent = `${marked} {
    box-shadow: 0 0 0 2px var(--amber), 0 0 12px color-mix(in srgb, var(--amber) 50%, transparent) !important;
  }`
  const home = element.closest('ul') ?? element.parentElement
  home?.append(rule)
  // Not before: the view makes room for the chat that would lie over what is marked.
  element.scrollIntoView({ block: 'center' })

  const used = new AbortController()
  // Not before the field has its letter: a page that is drawn between the two would lose it.
  latest = new Promise(resolve => used.signal.addEventListener('abort', () => setTimeout(resolve)))
  const look = ({ target }: Event) => {
    if (target instanceof Element && target.closest(marked)) rule.remove()
    // Who turns to something else in the view has room for it again.
    else if (target instanceof Element && !target.closest('main')) delete rule.dataset.leftToUser
    if (!rule.isConnected) used.abort()
  }
  for (const use of ['click', 'input'])
    document.addEventListener(use, look, { capture: true, signal: used.signal })
}
