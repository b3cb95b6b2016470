import { useEffect, useState } from 'react'
import { RegButton } from '../../../shared/index.ts'
import type { Palette } from '../../palette.ts'
import styles from './BootCascadeToggle.module.css'

/** Switches the boot cascade on or off for the next launch. */
export function BootCascadeToggle({ C }: { C: Pick<Palette, 'textD'> }) {
  const [enabled, setEnabled] = useState<boolean | null>(null)

  useEffect(() => {
    window.tavik.boot.getState().then(
      state => setEnabled(state.cascadeEnabled),
      () => {},
    )
  }, [])

  if (enabled === null) return null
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
        onClick={async () => setEnabled(await window.tavik.boot.setCascadeEnabled(!enabled))}
      >
        {enabled ? 'ON' : 'OFF'}
      </RegButton>
    </div>
  )
}
