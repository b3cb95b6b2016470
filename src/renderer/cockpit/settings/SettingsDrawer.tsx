import type { useOrbPrefs } from '../../shared/orb/useOrbPrefs.ts'
import { QuickSettingsZone } from './QuickSettingsZone.tsx'
import styles from './SettingsDrawer.module.css'
import type { Drawer } from './useDrawer.ts'
import type { Voice } from './useVoice.ts'

interface SettingsDrawerProps {
  drawer: Drawer
  voice: Voice
  look: ReturnType<typeof useOrbPrefs>
}

/** Slides in from the right. Its settings stay there while it is closed, so that they can be driven. */
export function SettingsDrawer({ drawer: { isOpen, toggle }, voice, look }: SettingsDrawerProps) {
  return (
    <div className={styles.drawer} data-open={isOpen || undefined}>
      <button
        type="button"
        className={`caption ${styles.handle}`}
        title={isOpen ? 'Collapse quick settings' : 'Open quick settings'}
        aria-expanded={isOpen}
        onClick={toggle}
      >
        SETTINGS
      </button>
      <div className={styles.panel} inert={!isOpen}>
        <QuickSettingsZone voice={voice} look={look} />
      </div>
    </div>
  )
}
