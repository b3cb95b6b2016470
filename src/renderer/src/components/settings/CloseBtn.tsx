import { Icon } from '../../../shared/icons.tsx'
import { RegButton } from '../../../shared/index.ts'
import styles from './SettingsPanel.module.css'

/** Always the same: a new one would register the button again, and take the id from the one above it. */
const cross = <Icon name="cross" size={16} />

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
      {cross}
    </RegButton>
  )
}
