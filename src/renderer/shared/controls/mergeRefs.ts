/*
 * Hands an element, or the null React passes on removal, to each ref that is given.
 */
import type { Ref, RefCallback } from 'react'

/** One element callback for several references. */
export function mergeRefs<T>(...refs: (Ref<T> | undefined)[]): RefCallback<T> {
  return element => {
    for (const ref of refs) {
      if (typeof ref === 'function') ref(element)
      else if (ref) ref.current = element
    }
  }
}
