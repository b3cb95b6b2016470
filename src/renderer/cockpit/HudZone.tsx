import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { ChiefStateChange, OverlayPrefs } from '../../contract/index.ts'
import { RegButton } from '../shared/index.ts'
import { createLiveOrb } from '../shared/orb/liveOrb.ts'
import { QUICK_CLICK_MS } from '../shared/orb/modes.ts'
import styles from './HudZone.module.css'
import { MeterBars } from './MeterBars.tsx'
import type { Talk } from './useTalk.ts'

interface HudZoneProps {
  presence: ChiefStateChange
  /** Undefined until they have been read. */
  prefs: OverlayPrefs | undefined
  talk: Talk
}

/** The orb, above a meter of what is heard. The user holds it to talk, and clicks it for a conversation. */
export function HudZone({ presence, prefs, talk }: HudZoneProps) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const [orb, setOrb] = useState<ReturnType<typeof createLiveOrb>>()
  /** Set when the user has talked while holding the orb. The click with which that ends is then ignored. */
  const hasTalked = useRef(false)

  useLayoutEffect(() => {
    if (!canvas.current) return
    const live = createLiveOrb(canvas.current)
    const observer = new ResizeObserver(live.resize)
    observer.observe(canvas.current)
    setOrb(live)
    return () => {
      observer.disconnect()
      live.end()
    }
  }, [])
  useEffect(() => orb?.showState(presence), [orb, presence])
  useEffect(() => {
    if (prefs) orb?.setPrefs(prefs)
  }, [orb, prefs])

  function drop() {
    talk.end()
    hasTalked.current = false
  }

  function click() {
    if (!hasTalked.current) window.tavik.conversation.doorToggle()
    hasTalked.current = false
  }

  return (
    <div className={styles.zone}>
      <div className={styles.room}>
        <RegButton
          regId="cockpit.orb"
          surface="cockpit"
          label="Kaelo"
          title="Click to open or close the conversation · hold to talk"
          className={styles.orb}
          onPointerDown={event => {
            if (event.button !== 0) return
            event.preventDefault()
            hasTalked.current = false
            talk.begin(QUICK_CLICK_MS, () => {
              hasTalked.current = true
            })
          }}
          onPointerUp={talk.end}
          onPointerLeave={drop}
          onPointerCancel={drop}
          onClick={click}
        >
          <canvas ref={canvas} className={styles.canvas} />
        </RegButton>
      </div>
      <MeterBars color={prefs?.accentColor} />
    </div>
  )
}
