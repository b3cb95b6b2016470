/*
 * Shows a form for the communication style and three optional questions. It holds no state of its
 * own: values come from `answers`, and each edit goes up through `change` as an object with just
 * the one changed field. The button calls `onComplete` without checking anything, so the step can
 * be left with the questions empty.
 */
import { RegField } from '../../../../shared/index.ts'
import { CHIEF_QUESTIONS, CHIEF_STYLES } from '../../onboardingDialogs/chief.ts'
import { Group, Next, Step, StepChoices, Text } from '../Step.tsx'
import type { AnswerProps } from '../useSetup.ts'
import styles from './steps.module.css'

/**
 * The label is the id in capitals, so renaming an id also changes what the user reads.
 */
const STYLES = CHIEF_STYLES.map(id => ({ id, label: id.toUpperCase() }))

/**
 * `answer` both reads the value and names the field that `change` gets. `as const` keeps it a
 * literal type, so `answers[answer]` is checked by the compiler.
 */
const QUESTIONS = [
  { answer: 'chiefQ1', question: CHIEF_QUESTIONS.q1 },
  { answer: 'chiefQ2', question: CHIEF_QUESTIONS.q2 },
  { answer: 'chiefQ3', question: CHIEF_QUESTIONS.q3 },
] as const

export function ChiefStep({ answers, change, onComplete }: AnswerProps & { onComplete(): void }) {
  return (
    <Step
      title="APEX AGENT SETUP"
      actions={
        <Next regId="onboarding.initialize" onClick={onComplete}>
          INITIALIZE KAELO →
        </Next>
      }
    >
      <Text>
        Meet Kaelo — your Chief: the apex orchestrator with full workspace awareness, governance authority,
        and memory of your working style.
      </Text>
      <Group caption="COMMUNICATION STYLE">
        <StepChoices
          regId="onboarding.chief-personality"
          surface="onboarding"
          choices={STYLES}
          columns={3}
          value={answers.chiefPersonality}
          onChange={chiefPersonality => change({ chiefPersonality })}
        />
      </Group>
      <Group caption="A FEW THINGS TO GET STARTED (OPTIONAL)">
        {QUESTIONS.map(({ answer, question }) => (
          <div key={answer} className={styles.question}>
            <span aria-hidden="true">{question}</span>
            <RegField
              regId="onboarding.set"
              surface="onboarding"
              label={question}
              className="field"
              autoComplete="off"
              value={answers[answer]}
              onChange={event => change({ [answer]: event.target.value })}
            />
          </div>
        ))}
      </Group>
    </Step>
  )
}
