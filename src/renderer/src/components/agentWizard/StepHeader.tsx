/*
 * Lays out the titles of STEPS as a row of buttons and hands a press on an earlier one to
 * `onStep`. It holds no state: the caller owns the current step.
 */
import { RegClickable } from '../../../shared/index.ts'
import styles from './AgentWizard.module.css'
import { STEPS } from './steps/index.ts'

/** The names of the steps. The user can only go back, not ahead. */
export function StepHeader({ step, onStep }: { step: number; onStep(step: number): void }) {
  return (
    <nav className={styles.steps} aria-label="Steps">
      {STEPS.map(({ title }, index) => {
        // Steps count from 1, so the first title is step 1.
        const number = index + 1
        return (
          <RegClickable
            key={title}
            as="button"
            regId={`settings.wizardStep.${number}`}
            surface="settings"
            label={title}
            selected={number === step}
            aria-current={number === step ? 'step' : undefined}
            disabled={number >= step}
            title={number > step ? 'Press “Next” until you are there' : undefined}
            className={styles.stepName}
            onClick={() => {
              // Guards the handler itself besides `disabled`: at step 2, a call for step 6 changes
              // nothing.
              if (number < step) onStep(number)
            }}
          >
            {title}
          </RegClickable>
        )
      })}
    </nav>
  )
}
