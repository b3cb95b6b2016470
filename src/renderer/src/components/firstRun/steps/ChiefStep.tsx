import { RegField } from '../../../../shared/index.ts'
import { Choices, Group, Next, Step, Text } from '../Step.tsx'
import type { AnswerProps } from '../useSetup.ts'
import styles from './steps.module.css'

const STYLES = [
  { id: 'warm', label: 'WARM' },
  { id: 'concise', label: 'CONCISE' },
  { id: 'professional', label: 'PROFESSIONAL' },
] as const

const QUESTIONS = [
  { answer: 'chiefQ1', question: 'What should Kaelo keep in mind about your priorities?' },
  { answer: 'chiefQ2', question: 'How do you prefer updates — brief summaries or detailed context?' },
  { answer: 'chiefQ3', question: 'Anything else about how you work?' },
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
        <Choices
          regId="onboarding.chief-personality"
          surface="onboarding"
          choices={STYLES}
          columns={3}
          value={answers.chiefPersonality}
          onChange={chiefPersonality => change({ chiefPersonality })}
        />
      </Group>
      <Group caption="A FEW THINGS TO GET STARTED (OPTIONAL)">
        {QUESTIONS.map(({ answer, question }, index) => (
          <div key={answer} className={styles.question}>
            <span aria-hidden="true">{question}</span>
            <RegField
              regId="onboarding.set"
              surface="onboarding"
              label={question}
              className="field"
              autoComplete="off"
              data-first-focus={index === 0 || undefined}
              value={answers[answer]}
              onChange={event => change({ [answer]: event.target.value })}
            />
          </div>
        ))}
      </Group>
    </Step>
  )
}
