import { RegButton, RegField, useAction } from '../../../../shared/index.ts'
import { Group, Next, Step, Text } from '../Step.tsx'
import type { AnswerProps } from '../useSetup.ts'
import styles from './steps.module.css'

interface HrStepProps extends AnswerProps {
  /** Saves what all steps have asked, with the HR agent or without it. */
  onFinish(includeHr: boolean): Promise<void>
}

export function HrStep({ answers, change, onFinish }: HrStepProps) {
  const finish = useAction(onFinish)
  const name = answers.hrName.trim()
  return (
    <Step
      title="HR AGENT SETUP"
      error={finish.error}
      actions={
        <>
          <Next
            regId="onboarding.initialize-2"
            disabled={!name || finish.underWay}
            onClick={() => finish.run(true)}
          >
            {`INITIALIZE ${name.toUpperCase() || 'HR'} →`}
          </Next>
          <RegButton
            regId="onboarding.skip-hr-for-now-set-up-later-in-se"
            surface="onboarding"
            className={`button bare ${styles.lower}`}
            disabled={finish.underWay}
            onClick={() => finish.run(false)}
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
