import '../shared/tokens.css'
import './beside.css'
import { createRoot } from 'react-dom/client'
import type { CuActingLine } from '../../contract/index.ts'
import { StateGlyph } from '../shared/icons.tsx'
import styles from './acting.module.css'
import { shownHere } from './content.ts'

function Line({ targetName, endsWithEscape }: CuActingLine) {
  return (
    <main className={styles.line}>
      <p className={styles.words}>
        <StateGlyph state="running" />
        <span className={styles.name}>Kaelo works in {targetName}</span>
        {endsWithEscape ? (
          <span>
            <kbd className={styles.key}>Esc</kbd> stops it
          </span>
        ) : (
          <span>STOP in DuvevOV ends it</span>
        )}
      </p>
    </main>
  )
}

createRoot(document.getElementById('root') as HTMLElement).render(<Line {...shownHere<CuActingLine>()} />)
