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

/**
 * The settings that slide in from the right. They stay on the page while they are closed, so that the chief can use
 * them.
 */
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
