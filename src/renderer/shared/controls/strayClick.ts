let pressed = ''

/**
 * Whether a click is the second half of a double click that began on another button: the list has moved up, or
 * "Retry" has become "Abort", and nobody has chosen what now lies under the pointer.
 */
export function isStrayClick(id: string, clicksInPlace: number): boolean {
  if (clicksInPlace > 1 && id !== pressed) return true
  pressed = id
  return false
}
