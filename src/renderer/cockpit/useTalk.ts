import { useEffect, useState } from 'react'

export type Talk = ReturnType<typeof useTalk>

/** Opens the microphone for as long as the user holds something. */
export function useTalk() {
  const [isHeld, setHeld] = useState(false)
  const [talk] = useState(() => createTalk(setHeld))

  useEffect(() => {
    // Ends the talk when the user goes to another window or the page is closed, since neither would report that the
    // user lets go.
    const leaving = new AbortController()
    window.addEventListener('blur', talk.end, leaving)
    for (const end of ['pagehide', 'beforeunload']) {
      window.addEventListener(end, () => window.tavik.voice.orbPtt(false), leaving)
    }
    return () => leaving.abort()
  }, [talk])

  return { ...talk, isHeld }
}

function createTalk(tell: (isHeld: boolean) => void) {
  let waiting: ReturnType<typeof setTimeout> | undefined
  let isHeld = false

  function set(next: boolean): void {
    if (next === isHeld) return
    isHeld = next
    tell(next)
    window.tavik.voice.orbPtt(next)
  }

  function end(): void {
    clearTimeout(waiting)
    set(false)
  }

  return {
    /** Opens the microphone. `begun` is called once the press has lasted so long that the user wants to speak. */
    begin(afterMs = 0, begun = () => {}): void {
      end()
      const open = () => {
        begun()
        set(true)
      }
      if (afterMs) waiting = setTimeout(open, afterMs)
      else open()
    },
    end,
  }
}
