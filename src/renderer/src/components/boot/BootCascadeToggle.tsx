/*
 * Reads the boot state once it is mounted and shows a button that flips its cascadeEnabled. The
 * new value goes to the main process, and its answer is put into the state held here.
 */
import { RegButton, useRequest } from '../../../shared/index.ts'
import type { Palette } from '../../palette.ts'
import styles from './BootCascadeToggle.module.css'

/** Switches the boot cascade on or off for the next launch. */
export function BootCascadeToggle({ C }: { C: Pick<Palette, 'textD'> }) {
  const boot = useRequest(() => window.tavik.boot.getState())
  const state = boot.value
  // Nothing is drawn until the state is there, so the button never shows a guessed setting.
  if (!state) return null

  const enabled = state.cascadeEnabled
  // The state takes what setCascadeEnabled returns, not `!enabled`. If the call rejects, replace
  // isn't reached and the old setting stays on show.
  const toggle = async () =>
    boot.replace({ ...state, cascadeEnabled: await window.tavik.boot.setCascadeEnabled(!enabled) })

  return (
    <div className={styles.row} style={{ color: C.textD }}>
      <span className="caption" style={{ color: 'inherit' }}>
        BOOT CASCADE (REAL CHECK TELEMETRY ON LAUNCH)
      </span>
      <RegButton
        regId="settings.ctrl-3"
        surface="settings"
        className={`button small ${enabled ? styles.on : styles.off}`}
        aria-pressed={enabled}
        aria-label="Boot cascade"
        data-boot-cascade-toggle
        onClick={toggle}
      >
        {enabled ? 'ON' : 'OFF'}
      </RegButton>
    </div>
  )
}
