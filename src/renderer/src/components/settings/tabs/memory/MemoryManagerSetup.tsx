/*
 * Leads through the setup of the memory manager in up to four steps and stores the result at the
 * last one. The current step and the changed values lie together in one kept object, so an
 * interrupted setup goes on where it stopped. The steps have no state of their own for the values:
 * they get them through `StepProps` and report back with `change` and `go`. Only `Policy` calls
 * the main process, and the owner hears of it after that has succeeded.
 */
import { type KeyboardEvent, useRef } from 'react'
import type { MemoryManagerConfig } from '../../../../../../contract/index.ts'
import { ErrorLine, isFailure, RegButton, RegField, useAction } from '../../../../../shared/index.ts'
import { noteText } from '../../../../lib/begun.ts'
import { inHome } from '../../../../lib/platform.ts'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import { useKept } from '../../kept.tsx'
import { useLostFocus } from '../../useLostFocus.ts'
import styles from './MemoryManager.module.css'

/**
 * The ids are what is stored as `personality`, and the labels and descriptions are only shown.
 * Renaming an id would leave stored configs without a match here.
 */
const PERSONALITIES = [
  {
    id: 'concise',
    icon: '📋',
    label: 'The Archivist',
    description: 'Precise and minimal. Short summaries, clean tags, maximum signal per word.',
  },
  {
    id: 'narrative',
    icon: '📖',
    label: 'The Narrator',
    description:
      'Rich and connected. Flowing prose that tells the story of what happened and why it matters.',
  },
  {
    id: 'analytical',
    icon: '🔬',
    label: 'The Analyst',
    description: 'Structured and thorough. Clear categories, patterns highlighted, implications noted.',
  },
  { id: 'custom', icon: '✏️', label: 'Custom', description: 'Define your own memory style and policy.' },
] as const

/**
 * The first one is also the default name, so it is marked as chosen in a setup without an earlier
 * config.
 */
const NAME_PRESETS = ['Dadoz', 'Archivist', 'Sage', 'Lumen', 'Echo', 'Scribe']

/**
 * Used only if there is no earlier config. An earlier policy that is empty stays empty, since `??`
 * replaces just null and undefined.
 */
const DEFAULT_POLICY =
  'Never store credentials or API keys. Always tag by agent name and topic. Write summaries a non-technical user can understand. Flag anything sensitive.'

const NOTES = <code>{inHome('DuvevOV/memory/vault')}</code>

/**
 * `onboardingComplete` is left out because it isn't asked for: it is set to true when the values
 * are stored.
 */
export type MemoryManagerValues = Omit<MemoryManagerConfig, 'onboardingComplete'>

interface MemoryManagerSetupProps {
  /** Called when the values were stored. */
  onComplete(values: MemoryManagerValues): void
  initialConfig?: MemoryManagerConfig
  /** Set to leave the introduction out. */
  editMode?: boolean
  /** Only where there is a way back: nothing was stored. */
  onCancel?(): void
}

/** Asks for the memory manager's name, its way of writing and its rules, one after the other. */
export function MemoryManagerSetup({
  onComplete,
  initialConfig,
  editMode = false,
  onCancel,
}: MemoryManagerSetupProps) {
  // The starting step counts only if nothing is kept under this key. Otherwise the kept step and
  // changes win, whatever `editMode` says.
  const [{ step, changed }, setBegun] = useKept<Begun>('memory.setup', {
    step: editMode ? 'name' : 'intro',
    changed: {},
  })
  // Later entries win: first the default, then the stored config, then what was changed here. If
  // the config says "Sage" and only the personality was changed to "narrative", the result is
  // "Sage" with "narrative" and the stored policy.
  const values: MemoryManagerValues = {
    agentName: initialConfig?.agentName ?? 'Dadoz',
    personality: initialConfig?.personality ?? 'concise',
    memoryPolicy: initialConfig?.memoryPolicy ?? DEFAULT_POLICY,
    ...changed,
  }
  const body = useRef<HTMLDivElement>(null)
  // A new step replaces the button that was pressed, and the focus would go with it. The container
  // can take it, since it has a `tabIndex`.
  useLostFocus(body, step)
  // Drops the changes, so that the next start shows the stored values again. It starts at the
  // name, so the introduction isn't repeated.
  const end = () => setBegun({ step: 'name', changed: {} })
  // `Policy` calls this only when the values are stored, so throwing the kept changes away loses
  // nothing.
  const complete = (stored: MemoryManagerValues) => {
    end()
    // They are shown again, and aren't begun any more.
    for (const field of ['memory-manager-name', 'memory-policy']) noteText(`memoryManager.${field}`)
    onComplete(stored)
  }
  const cancel = () => {
    end()
    onCancel?.()
  }
  const props: StepProps = {
    values,
    // Both updates start from the last state rather than from the drawn one, so a change and a
    // step made in the same moment don't undo each other. The parts are merged: changing the name
    // keeps a changed policy.
    change: part => setBegun(last => ({ ...last, changed: { ...last.changed, ...part } })),
    go: next => setBegun(last => ({ ...last, step: next })),
  }
  return (
    <div ref={body} className={styles.setup} tabIndex={-1} data-whole={!editMode || undefined}>
      {step === 'intro' && <Introduction {...props} />}
      {step === 'name' && <Name {...props} />}
      {step === 'personality' && <Personality {...props} />}
      {step === 'policy' && <Policy {...props} editMode={editMode} onComplete={complete} />}
      {onCancel && (
        <Go regId="cancel" onClick={cancel}>
          Cancel
        </Go>
      )}
    </div>
  )
}

type Step = 'intro' | 'name' | 'personality' | 'policy'

/**
 * Only what differs from the config is kept, not the whole set of values. A field that wasn't
 * touched therefore follows the config.
 */
interface Begun {
  readonly step: Step
  readonly changed: Partial<MemoryManagerValues>
}

/**
 * `values` is always complete, with defaults filled in, while `change` takes just the fields that
 * differ.
 */
interface StepProps {
  values: MemoryManagerValues
  change(part: Partial<MemoryManagerValues>): void
  go(step: Step): void
}

const Introduction = ({ go }: StepProps) => (
  <>
    <span className={styles.icon} aria-hidden="true">
      🧠
    </span>
    <h2 className={styles.title}>Meet your Memory Manager</h2>
    <p>
      Every agent in DuvevOV will leave a raw trail of work. Your Memory Manager is a special agent that
      processes all of it — turning raw results into clean, connected, human-readable notes stored in {NOTES}.
    </p>
    <p className="second">
      This folder works with Obsidian, Logseq, Foam, Bear — or just your file explorer. Your agents'
      knowledge, your way.
    </p>
    <Go regId="create-my-memory-manager" isPrimary onClick={() => go('name')}>
      Create my Memory Manager →
    </Go>
  </>
)

const Name = ({ values: { agentName }, change, go }: StepProps) => (
  <>
    <p className="caption">STEP 1 OF 3</p>
    <h3 className={styles.title}>Give it a name</h3>
    <p>
      This agent reads every other agent's work and turns it into lasting memory. Give it a name that feels
      right.
    </p>
    <div className={styles.line}>
      {NAME_PRESETS.map(name => (
        <RegButton
          key={name}
          regId={`memoryManager.agent-name.${name}`}
          surface="memoryManager"
          className={`button ${styles.choice}`}
          aria-pressed={name === agentName}
          onClick={() => change({ agentName: name })}
        >
          {name}
        </RegButton>
      ))}
    </div>
    {/* biome-ignore lint/a11y/noLabelWithoutControl: the field is inside */}
    <label className={styles.question}>
      <span className="caption">Or type your own:</span>
      <RegField
        regId="memoryManager.memory-manager-name"
        surface="memoryManager"
        className="field"
        placeholder="Memory Manager name…"
        value={agentName}
        onChange={event => change({ agentName: event.target.value })}
        onKeyDown={({ key }: KeyboardEvent) => {
          // The same condition as for the button below, so Enter can't get past a blank name. A
          // name of three spaces is trimmed to nothing and stays here.
          if (key === 'Enter' && agentName.trim()) go('personality')
        }}
      />
    </label>
    <Go regId="next" isPrimary disabled={!agentName.trim()} onClick={() => go('personality')}>
      Next →
    </Go>
  </>
)

/**
 * Needs no check before the next step, since `values` has a personality even if none was pressed.
 */
const Personality = ({ values: { agentName, personality }, change, go }: StepProps) => (
  <>
    <p className="caption">STEP 2 OF 3</p>
    <h3 className={styles.title}>How should {agentName} write?</h3>
    <p>This defines how {agentName} drafts your agents' memory notes.</p>
    {PERSONALITIES.map(({ id, icon, label, description }) => (
      <RegButton
        key={id}
        regId={`memoryManager.personality.${id}`}
        surface="memoryManager"
        label={label}
        className={`${styles.choice} ${styles.style}`}
        aria-pressed={id === personality}
        onClick={() => change({ personality: id })}
      >
        <span aria-hidden="true">{icon}</span>
        <span className="title">{label}</span>
        <span className="second">{description}</span>
      </RegButton>
    ))}
    <div className={styles.line}>
      <Go regId="back" onClick={() => go('name')}>
        ← Back
      </Go>
      <Go regId="next-2" isPrimary onClick={() => go('policy')}>
        Next →
      </Go>
    </div>
  </>
)

type PolicyProps = StepProps & Pick<MemoryManagerSetupProps, 'editMode' | 'onComplete'>

/**
 * The last step, and the only one that stores anything. Going back from here loses nothing, since
 * the text is kept with every key.
 */
function Policy({ values, change, go, editMode, onComplete }: PolicyProps) {
  const { agentName, personality, memoryPolicy } = values
  const saving = useAction(() =>
    window.tavik.memoryManager.saveConfig({ ...values, onboardingComplete: true }),
  )
  // A failed `run` gives back a failure instead of throwing, so the answer has to be examined. On
  // failure the step stays open with its text and `saving.error` is drawn. The answer is handed on
  // to the button in both cases.
  const complete = async () => {
    const answer = await saving.run()
    if (!isFailure(answer)) onComplete(values)
    return answer
  }
  // Turns the id into its label, for example "analytical" into "The Analyst". An id that isn't in
  // the list is shown as it is.
  const style = PERSONALITIES.find(({ id }) => id === personality)?.label ?? personality
  return (
    <>
      <p className="caption">STEP 3 OF 3</p>
      <h3 className={styles.title}>Set {agentName}'s memory policy</h3>
      <p>
        These are the rules {agentName} will always follow when processing agent memory. You can update these
        anytime in Settings.
      </p>
      <RegField
        multiline
        rows={5}
        regId="memoryManager.memory-policy"
        surface="memoryManager"
        label="Memory policy"
        className="field"
        value={memoryPolicy}
        onChange={event => change({ memoryPolicy: event.target.value })}
      />
      <section className={styles.summary} aria-label="Summary">
        <h4 className="caption">SUMMARY</h4>
        <p className="second">
          <strong>{agentName}</strong> will process all agent task results in the background using a{' '}
          <strong>{style}</strong> writing style, storing clean notes in {NOTES}.
        </p>
      </section>
      <ErrorLine>{saving.error}</ErrorLine>
      <div className={styles.line}>
        <Go regId="back-2" onClick={() => go('personality')}>
          ← Back
        </Go>
        <WorkButton
          regId="memoryManager.handle-complete"
          surface="memoryManager"
          className="button primary"
          disabled={!memoryPolicy.trim()}
          underWay={saving.underWay}
          onClick={complete}
        >
          <span className="cut">
            {saving.underWay ? 'Saving…' : editMode ? 'Save Changes' : `Create ${agentName} ✓`}
          </span>
        </WorkButton>
      </div>
    </>
  )
}

/**
 * `regId` is only the last part of the control's id: "next" is registered as "memoryManager.next".
 * The ids have to differ between the steps, which is why there is a "next-2" and a "back-2".
 */
interface GoProps {
  regId: string
  isPrimary?: boolean
  disabled?: boolean
  onClick(): void
  children: string
}

/** A button that leads to another step. */
const Go = ({ regId, isPrimary, ...button }: GoProps) => (
  <RegButton
    {...button}
    regId={`memoryManager.${regId}`}
    surface="memoryManager"
    className={`button ${isPrimary ? 'primary' : ''}`}
  />
)
