import { useEffect, useState } from 'react'

export type Talk = ReturnType<typeof useTalk>

/** The microphone that is open for as long as the user holds something. */
export function useTalk() {
  const [isHeld, setHeld] = useState(false)
  const [talk] = useState(() => createTalk(setHeld))

  useEffect(() => {
    // Whoever turns to another window can't let go here any more, nor can a page that goes.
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
    /** `begun` is called if the press lasts so long that it is one to speak during. */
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
