/*
 * Asks for a name and offers two ways on: `onComplete`, which needs a name, and `onSkip`, which
 * doesn't. The text lives in the parent's answers: each keystroke goes up through `change` and
 * comes back as `answers.hrName`. Both buttons only report the choice.
 */
import { RegButton, RegField } from '../../../../shared/index.ts'
import { Group, Next, Step, Text } from '../Step.tsx'
import type { AnswerProps } from '../useSetup.ts'
import styles from './steps.module.css'

interface HrStepProps extends AnswerProps {
  onComplete(): void
  /** Called when the user leaves the HR agent for later. */
  onSkip(): void
}

export function HrStep({ answers, change, onComplete, onSkip }: HrStepProps) {
  // Trimmed only for the check and the button, so spaces alone leave the button disabled.
  // `answers.hrName` keeps the text as typed: ' Aria ' stays in the field while the button reads
  // 'INITIALIZE ARIA →'. Without a name it reads 'INITIALIZE HR →'.
  const name = answers.hrName.trim()
  return (
    <Step
      title="HR AGENT SETUP"
      actions={
        <>
          <Next regId="onboarding.initialize-2" disabled={!name} onClick={onComplete}>
            {`INITIALIZE ${name.toUpperCase() || 'HR'} →`}
          </Next>
          <RegButton
            regId="onboarding.skip-hr-for-now-set-up-later-in-se"
            surface="onboarding"
            className={`button bare ${styles.lower}`}
            onClick={onSkip}
          >
            SKIP HR FOR NOW (SET UP LATER IN SETTINGS)
          </RegButton>
        </>
      }
    >
      <Text>
        Your HR Agent monitors workspace health, runs weekly performance reports, and files findings for your
        Chief to review.
      </Text>
      <Group caption="HR AGENT'S NAME">
        <RegField
          regId="onboarding.e-g-aria-clio-nova"
          surface="onboarding"
          label="HR agent's name"
          placeholder="e.g. Aria, Clio, Nova..."
          className="field"
          autoComplete="off"
          spellCheck={false}
          data-first-focus
          value={answers.hrName}
          onChange={event => change({ hrName: event.target.value })}
        />
      </Group>
    </Step>
  )
}
