import type { CuMode } from '../../../../../contract/index.ts'
import type { ProposedTask } from '../../../../shared/conversation/entry.ts'
import { RegButton } from '../../../../shared/index.ts'
import styles from './CuTaskCard.module.css'
import { changeTask, startTask } from './start.ts'

const MODES: Readonly<Record<CuMode, string>> = {
  supervised: 'You approve every step, beside the application.',
  'semi-auto': 'You approve only what closes or deletes something, or answers a dialog.',
  auto: 'It asks only before it goes beyond what stands here.',
}

/** How closely the user wants to watch, and the start. */
export function Offer({ conversation, task }: { conversation: string; task: ProposedTask }) {
  const { mode = 'supervised' } = task
  return (
    <div className={styles.offer}>
      <div className={styles.modes}>
        {(Object.keys(MODES) as CuMode[]).map(each => (
          <RegButton
            key={each}
            regId={`cuTask.mode.${each}`}
            surface="cuTask"
            className={styles.mode}
            aria-pressed={each === mode}
            onClick={() => changeTask(conversation, task, { mode: each })}
          >
            {each}
          </RegButton>
        ))}
      </div>
      <p className="second">{MODES[mode]}</p>
      <RegButton
        regId="cuTask.approve-start"
        surface="cuTask"
        className="button primary"
        onClick={() => startTask(conversation, task)}
      >
        APPROVE & START
      </RegButton>
    </div>
  )
}
