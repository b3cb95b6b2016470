import { WorkButton } from '../../../controls/WorkButton.tsx'
import styles from '../parts.module.css'

interface SwitchButtonProps {
  regId: string
  /** Undefined until it was read. */
  isOn: boolean | undefined
  flip: { readonly underWay: boolean; run(): unknown }
}

/** A button that shows whether something is on, and switches it. */
export const SwitchButton = ({ regId, isOn, flip }: SwitchButtonProps) => (
  <WorkButton
    regId={regId}
    surface="settings"
    className={`button ${isOn ? styles.good : ''}`}
    disabled={isOn === undefined}
    underWay={flip.underWay}
    onClick={() => flip.run()}
  >
    {isOn === undefined ? '…' : isOn ? 'ENABLED' : 'DISABLED'}
  </WorkButton>
)
