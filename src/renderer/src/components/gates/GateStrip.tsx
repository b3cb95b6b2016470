import { WindowControls } from '../../../shared/index.ts'
import { C } from '../../palette.ts'
import styles from './GateStrip.module.css'

/** Lies over every gate, so that the window can be moved and closed before there is a title bar. */
export function GateStrip() {
  return (
    <div className={styles.strip}>
      <WindowControls platform={window.tavik.platform} textColor={C.textD} />
    </div>
  )
}
