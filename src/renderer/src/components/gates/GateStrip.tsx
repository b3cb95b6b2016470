import { shouldShowWindowControls, WindowControls } from '../../../shared/index.ts'
import { C } from '../../palette.ts'
import styles from './GateStrip.module.css'

/** Lies over every gate, so that the window can be moved and closed before there is a title bar. */
export function GateStrip() {
  const { platform } = window.tavik
  if (!shouldShowWindowControls(platform)) return null
  return (
    <div className={styles.strip}>
      <WindowControls platform={platform} textColor={C.textD} />
    </div>
  )
}
