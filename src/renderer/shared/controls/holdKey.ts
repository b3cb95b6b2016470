import type { KeyboardEvent } from 'react'

/** Has Space and Enter count as held down from their press to their release. The focus can move meanwhile. */
export function holdKey(event: KeyboardEvent, begin: () => void, end: () => void): void {
  if (event.key !== ' ' && event.key !== 'Enter') return
  event.preventDefault()
  if (event.repeat) return
  begin()
  const held = new AbortController()
  for (const release of ['keyup', 'blur']) {
    const letGo = () => {
      held.abort()
      end()
    }
    window.addEventListener(release, letGo, held)
  }
}
