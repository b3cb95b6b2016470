import type { ScreenPoint } from '../../../contract/index.ts'
import type { DispatchReadback } from './adapter.ts'

/** Compares where the pointer was sent with where it is. */
export function readback(requested: ScreenPoint, observed: ScreenPoint | null): DispatchReadback {
  if (!observed)
    return { requested, observed: { x: Number.NaN, y: Number.NaN }, delta: Number.POSITIVE_INFINITY }
  return { requested, observed, delta: Math.hypot(observed.x - requested.x, observed.y - requested.y) }
}
