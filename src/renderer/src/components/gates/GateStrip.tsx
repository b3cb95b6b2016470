import { WindowControls } from '../../../shared/index.ts'
import { C } from '../../palette.ts'
import styles from './GateStrip.module.css'

/** A strip over every gate with which the window can be moved and closed, since there is no title bar yet. */
export function GateStrip() {
  return (
    <div className={styles.strip}>
      <WindowControls platform={window.tavik.platform} textColor={C.textD} />
    </div>
  )
}
