import { Icon, RegButton } from '../../../shared/index.ts'
import styles from './SettingsPanel.module.css'

/**
 * Created only once. A new one at each drawing would register the button again, and take the id from the button of a
 * dialog above it.
 */
const cross = <Icon name="cross" size={16} />

/** Closes the drawer or, if there is a dialog over it, that. */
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
