import { Icon } from '../../../shared/icons.tsx'
import { RegButton } from '../../../shared/index.ts'
import styles from './SettingsPanel.module.css'

/** Closes the drawer, or the dialog over it while there is one. */
export function CloseBtn({ label, onClick }: { label: string; onClick(): void }) {
  return (
    <RegButton
      regId="settings.close"
      surface="settings"
      label={label}
      className={`icon-button ${styles.close}`}
      onClick={onClick}
    >
      <Icon name="cross" size={16} />
    </RegButton>
  )
}
