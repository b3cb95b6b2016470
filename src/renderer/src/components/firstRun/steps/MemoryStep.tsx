/*
 * Asks for a name and a style for the Memory Manager, and shows above the form where the data lies
 * on disk. Name and style belong to the parent, which gets each edit through `change`. `Vault`
 * only turns `wsRoot` into paths for display; it doesn't read or create them.
 */
import { RegField } from '../../../../shared/index.ts'
import { pathSeparator, picturesOfWork } from '../../../lib/platform.ts'
import { KeyProtection } from '../../controls/KeyProtection.tsx'
import { Group, Next, Step, StepChoices, Text } from '../Step.tsx'
import type { AnswerProps } from '../useSetup.ts'
import styles from './steps.module.css'

/**
 * The id is what goes into `answers.mmPersonality`. Label and description are only shown, so they
 * can be reworded without touching saved answers.
 */
const STYLES = [
  { id: 'concise', label: 'THE ARCHIVIST', description: 'Precise and minimal.' },
  { id: 'narrative', label: 'THE NARRATOR', description: 'Rich and connected.' },
  { id: 'analytical', label: 'THE ANALYST', description: 'Structured and thorough.' },
] as const

interface MemoryStepProps extends AnswerProps {
  wsRoot: string
  onComplete(): void
}

export function MemoryStep({ wsRoot, answers, change, onComplete }: MemoryStepProps) {
  // A name of spaces counts as none: the button is disabled and reads 'CREATE AGENT →'. The answer
  // itself stays untrimmed.
  const name = answers.mmName.trim()
  return (
    <Step
      title="MEMORY MANAGER"
      actions={
        <Next regId="onboarding.create" disabled={!name} onClick={onComplete}>
          {`CREATE ${name.toUpperCase() || 'AGENT'} →`}
        </Next>
      }
      before={<Vault wsRoot={wsRoot} />}
    >
      <Text>
        Your Memory Manager processes every agent task into clean, structured vault notes. Name it and choose
        its style.
      </Text>
      <Group caption="NAME">
        <RegField
          regId="onboarding.memory-manager-name"
          surface="onboarding"
          label="Name"
          placeholder="e.g. Dadoz, Sage, Lumen..."
          className="field"
          autoComplete="off"
          spellCheck={false}
          data-first-focus
          value={answers.mmName}
          onChange={event => change({ mmName: event.target.value })}
        />
      </Group>
      <Group caption="STYLE">
        <StepChoices
          regId="onboarding.mm-personality"
          surface="onboarding"
          choices={STYLES}
          columns={3}
          value={answers.mmPersonality}
          onChange={mmPersonality => change({ mmPersonality })}
        />
      </Group>
    </Step>
  )
}

/**
 * An empty `wsRoot` means that there is no path to show yet. Then '…' stands in for the first path
 * and the others are left out, as joining to '' would give paths that seem to start at the root of
 * the disk.
 */
function Vault({ wsRoot }: { wsRoot: string }) {
  // The separator is derived from the root itself. An empty last name makes the path end in a
  // separator, which marks it as a folder: with '/' and the root '/data', `inside('config',
  // 'keys', '')` gives '/data/config/keys/'.
  const inside = (...names: string[]) => [wsRoot, ...names].join(pathSeparator(wsRoot))
  return (
    <section className={styles.vault}>
      <h2 className="caption">ATTACH VAULT — WHERE YOUR DATA LIVES</h2>
      <div className={styles.path}>
        <div>{wsRoot ? inside('workspace', 'duvevov.db') : '…'}</div>
        {wsRoot && (
          <div>
            <span className={styles.whole}>{inside('memory', '')}</span>
            {'  ·  '}
            <span className={styles.whole}>{inside('config', 'keys', '')}</span>
          </div>
        )}
      </div>
      <p className="second">
        Everything this app knows lives in these local files. No cloud copy exists unless you make one. Delete
        the folder and it is gone, but for backups and pictures of Kaelo’s work ({picturesOfWork()}); back it
        up and it is yours forever. API keys are stored <KeyProtection />.
      </p>
    </section>
  )
}
