import { hasReducedMotion } from './pacing.ts'

const RING = '0 0 0 2px #00E5FF, 0 0 12px rgba(0,229,255,0.5)'
const RING_MS = 400

/** The elements that are ringed now, with the shadows that they had before. */
const ringed = new Map<HTMLElement, { readonly own: string; readonly timer: ReturnType<typeof setTimeout> }>()

/** Shows the user which control is about to be used. */
export function indicate(element: Element | null): void {
  if (!(element instanceof HTMLElement) || hasReducedMotion()) return
  const still = matchMedia('(prefers-reduced-motion: reduce)').matches
  element.scrollIntoView({ behavior: still ? 'instant' : 'smooth', block: 'center' })
  ring(element)
}

function ring(element: HTMLElement): void {
  const before = ringed.get(element)
  clearTimeout(before?.timer)
  const own = before?.own ?? element.style.boxShadow
  element.style.boxShadow = RING
  const timer = setTimeout(() => {
    ringed.delete(element)
    element.style.boxShadow = own
  }, RING_MS)
  ringed.set(element, { own, timer })
}
