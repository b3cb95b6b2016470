import { AnimatePresence, domAnimation, LazyMotion } from 'motion/react'
import { useCallback, useEffect, useRef, useState } from 'react'
import type { Agent, ProviderConfig } from '../../../../contract/index.ts'
import { ErrorLine, RegButton, useLatest } from '../../../shared/index.ts'
import { WorkButton } from '../controls/WorkButton.tsx'
import styles from './AgentWizard.module.css'
import { agentToWizard, type Change, DEFAULT_WIZARD, isSameRecord, missingUpTo } from './record.ts'
import { StepHeader } from './StepHeader.tsx'
import { STEPS } from './steps/index.ts'
import { Step } from './steps/Step.tsx'
import { useApplications } from './useApplications.ts'
import { useSave } from './useSave.ts'

interface AgentWizardProps {
  /** The agent to edit. Absent when a new one is hired. */
  initial?: Agent
  providers: readonly ProviderConfig[]
  /** The workspace that a hired agent joins. */
  workspaceId: string
  /** Called with the agent as it was stored. */
  onDone(agent: Agent): void
  onCancel(): void
  /** Tells whether the wizard has something that isn't stored. */
  onChanged?(changed: boolean): void
}

/**
 * Finds a field that is still to be filled in. A step that was left stays on the page for a moment, and is left out.
 */
const MISSING_FIELD = 'section:not([inert]) [aria-required]'

/** Hires an agent or edits one, in six steps. The dialog around it belongs to its parent. */
export function AgentWizard({
  initial,
  providers,
  workspaceId,
  onDone,
  onCancel,
  onChanged,
}: AgentWizardProps) {
  const [first] = useState(() => (initial ? agentToWizard(initial) : DEFAULT_WIZARD))
  const [record, setRecord] = useState(first)
  const [step, setStep] = useState(1)
  const [error, setError] = useState('')
  /** The step that the user wanted to leave while something was missing there. */
  const [unfinished, setUnfinished] = useState<number | null>(null)
  const root = useRef<HTMLFormElement>(null)

  const tellChanged = useLatest(onChanged)
  useEffect(() => tellChanged.current?.(!isSameRecord(record, first)), [record, first, tellChanged])
  const change: Change = useCallback(
    patch => setRecord(last => ({ ...last, ...(typeof patch === 'function' ? patch(last) : patch) })),
    [],
  )
  const applications = useApplications({ shown: step === 5, record, change })
  const { save, saving } = useSave({ initial, workspaceId, record, applications, onDone, onError: setError })

  function next() {
    const missing = missingUpTo(step, record)
    setError('')
    setUnfinished(missing ? step : null)
    if (missing) {
      const field = root.current?.querySelector<HTMLElement>(MISSING_FIELD)
      if (root.current?.contains(document.activeElement)) field?.focus()
      return { ok: false, error: missing }
    }
    setStep(step + 1)
  }
  function back() {
    setError('')
    setStep(step - 1)
  }

  const { Body, title } = STEPS[step - 1] ?? STEPS[0]
  return (
    <form ref={root} className={styles.wizard} onSubmit={event => event.preventDefault()}>
      <StepHeader step={step} onStep={setStep} />
      <div className={styles.error}>
        <ErrorLine>{(unfinished === step && missingUpTo(step, record)) || error}</ErrorLine>
      </div>
      <div className={styles.stage}>
        <LazyMotion features={domAnimation}>
          <AnimatePresence initial={false}>
            <Step key={step} title={title} within={root}>
              <Body record={record} change={change} providers={providers} applications={applications} />
            </Step>
          </AnimatePresence>
        </LazyMotion>
      </div>
      <footer className={styles.foot}>
        <RegButton regId="settings.cancel" surface="settings" className="button" onClick={onCancel}>
          Cancel
        </RegButton>
        <span className={styles.push} />
        {step > 1 && (
          <RegButton regId="settings.back" surface="settings" className="button" onClick={back}>
            ← Back
          </RegButton>
        )}
        {step < STEPS.length ? (
          <RegButton
            key="next"
            regId="wizard.agent.next"
            surface={`settings:agents/wizard#step${step}`}
            type="submit"
            className="button primary"
            onClick={next}
          >
            Next →
          </RegButton>
        ) : (
          <WorkButton
            key="save"
            regId="wizard.agent.save"
            surface="settings:agents/wizard#step6"
            className="button primary"
            underWay={saving}
            onClick={save}
          >
            {saving ? 'Saving…' : initial ? 'Save changes' : 'Create agent'}
          </WorkButton>
        )}
      </footer>
    </form>
  )
}
