import { Icon } from '../../../shared/icons.tsx'
import { RegButton } from '../../../shared/index.ts'
import { settingsPalette } from '../../palette.ts'
import { BootCascadeToggle } from '../boot/BootCascadeToggle.tsx'
import styles from './SettingsPanel.module.css'

/** What the settings drawer holds. */
export function SettingsPanel({ onClose }: { onClose(): void }) {
  return (
    <>
      <header className={styles.head}>
        <Icon name="gear" />
        <h2 className={styles.title}>System config</h2>
        <RegButton
          regId="settings.close"
          surface="settings"
          label="Close settings"
          className={`icon-button ${styles.close}`}
          onClick={onClose}
        >
          <Icon name="cross" size={16} />
        </RegButton>
      </header>
      <div className={styles.body}>
        <h3 className="caption section">Workspace</h3>
        <BootCascadeToggle C={settingsPalette} />
        <p className={`empty ${styles.rest}`}>The other settings are not available yet.</p>
      </div>
    </>
  )
}
