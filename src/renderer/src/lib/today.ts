import { useRefresh } from './useRefresh.ts'
import { createValue } from './value.ts'

const midnight = () => new Date().setHours(0, 0, 0, 0)
const today = createValue(midnight())

/** Has a part drawn anew when another day begins, since times of today stand without their date. */
export const useToday = today.useValue

/**
 * Notices that the day is over, also after the computer has slept, and has all below this part drawn anew. Only what is
 * `memo` has to call `useToday` itself.
 */
export function useDays(): void {
  useRefresh(() => today.set(midnight()), 5)
  useToday()
}
