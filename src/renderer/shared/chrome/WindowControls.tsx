/*
 * Draws the title bar's own window buttons and keeps the middle one in step with the window. A
 * click goes over the bridge to the window; whether it is now maximized comes back as a push, and
 * that changes the button's label and glyph. On macOS nothing is drawn and nothing is subscribed
 * to.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { RegButton } from '../controls/RegButton.tsx'
import { BTN_SIZE, shouldShowWindowControls } from './titleBar.ts'
import styles from './WindowControls.module.css'

interface WindowControlsProps {
  platform: string
  /** Colour of the glyphs. */
  textColor: string
}

/** Minimize, maximize or restore, and close, where the system draws no window buttons itself. */
export function WindowControls({ platform, textColor }: WindowControlsProps) {
  // Stands before the early return because React needs the same hooks in every render. The hook
  // checks the platform itself.
  const maximized = useMaximized(platform)
  if (!shouldShowWindowControls(platform)) return null

  return (
    <div className={styles.buttons} style={{ color: textColor }}>
      <WindowButton
        regId="titlebar.minimize"
        label="Minimize window"
        title="Minimize"
        onClick={() => window.tavik.window.minimize()}
      >
        <path d="M0 5.5h10" />
      </WindowButton>
      <WindowButton
        regId="titlebar.maximizeToggle"
        label={maximized ? 'Restore window' : 'Maximize window'}
        title={maximized ? 'Restore' : 'Maximize'}
        onClick={() => window.tavik.window.maximizeToggle()}
      >
        {maximized ? <path d="M.5 2.5h7v7h-7zM2.5 2.5v-2h7v7h-2" /> : <path d="M.5.5h9v9h-9z" />}
      </WindowButton>
      <WindowButton
        regId="titlebar.close"
        label="Close window"
        title="Close"
        className={styles.close}
        onClick={() => window.tavik.window.close()}
      >
        <path d="M.5.5l9 9M9.5.5l-9 9" />
      </WindowButton>
    </div>
  )
}

interface WindowButtonProps {
  regId: string
  label: string
  title: string
  className?: string
  /**
   * The promise is handed on to `RegButton`, which deals with a failure.
   */
  onClick: () => Promise<unknown>
  children: ReactNode
}

/**
 * The children are paths in a box of 10 by 10. They are drawn in `currentColor`, which they
 * inherit from the `textColor` set on the row of buttons.
 */
function WindowButton({ label, className = '', children, ...rest }: WindowButtonProps) {
  return (
    <RegButton
      {...rest}
      surface="app"
      label={label}
      className={`${styles.button} ${className}`}
      style={BTN_SIZE}
    >
      <svg width="10" height="10" viewBox="0 0 10 10" fill="none" stroke="currentColor" aria-hidden="true">
        {children}
      </svg>
    </RegButton>
  )
}

/**
 * Asks once for the present state and then follows the pushes. Until the first of them arrives,
 * the window counts as not maximized.
 */
function useMaximized(platform: string): boolean {
  const [maximized, setMaximized] = useState(false)
  useEffect(() => {
    if (!shouldShowWindowControls(platform)) return
    // True while the first answer is still of use. A push is newer than that answer, so it sets
    // this to false, and an answer that comes later is ignored.
    let asking = true
    // Subscribes before asking, so that no change in between is missed.
    const unsubscribe = window.tavik.window.onMaximizedChanged(now => {
      asking = false
      setMaximized(now)
    })
    // If the question fails, the state stays as it is, and the next push corrects it.
    window.tavik.window.isMaximized().then(
      now => asking && setMaximized(now),
      () => {},
    )
    // After this, an answer still on its way no longer sets the state of a component that is gone
    // or has another platform.
    return () => {
      asking = false
      unsubscribe()
    }
  }, [platform])
  return maximized
}
