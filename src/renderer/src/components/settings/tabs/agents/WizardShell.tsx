/*
 * Shows the agent wizard in a modal dialog that is rendered into the document body. The wizard
 * target decides whether the dialog is open and which agent it edits. The entered flag decides
 * whether leaving by Escape or by a press beside the dialog asks for confirmation first. Typing
 * sets the touched ref, the wizard then reports a change, and only both together raise the entered
 * flag. Saving, cancelling and the close button skip the question and go straight to close.
 */
import { type SyntheticEvent, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { DEFAULT_WS_ID } from '../../../../../../contract/workspace.ts'
import { AgentWizard } from '../../../agentWizard/AgentWizard.tsx'
import { Confirmation } from '../../../layers/Confirmation.tsx'
import { Modal } from '../../../layers/Modal.tsx'
import { useRecords } from '../../../records/useRecords.ts'
import { CloseBtn } from '../../CloseBtn.tsx'
import styles from './Agents.module.css'
import { useEntered, useWizardTarget } from './targets.ts'

interface WizardShellProps {
  /** False while the drawer is closing. */
  open: boolean
  onCloseSettings(): void
}

/** The dialog for hiring and editing agents. It lies over the drawer. */
export function WizardShell({ open, onCloseSettings }: WizardShellProps) {
  const { agents, providers } = useRecords()
  const [target, setTarget] = useWizardTarget()
  const [entered, setEntered] = useEntered()
  // What to do once the user agrees to discard; null means that no question is shown. React takes
  // a function given to a setter for an updater, so slip passes () => leave, which stores leave
  // instead of calling it.
  const [leaving, setLeaving] = useState<(() => void) | null>(null)
  /** Whether the user has typed anything. What the chief has entered can be given up without a question. */
  const touched = useRef(false)
  const close = () => {
    // All three are cleared together. The shell can outlive a single wizard, and a touched ref
    // left at true would make the chief's entries in the next one count as the user's.
    setTarget(null)
    setEntered(false)
    touched.current = false
  }
  /** Closes the wizard after a question. Escape or a press beside it can be a mistake, unlike its own buttons. */
  const slip = (leave: () => void) => (entered ? setLeaving(() => leave) : leave())
  // Events that a script dispatches have isTrusted false, so only real input counts. Once true,
  // the ref stays true until close. The handlers run in the capture phase, thus before the
  // wizard's own handlers can report a change that depends on the ref.
  const notice = ({ nativeEvent }: SyntheticEvent) => {
    touched.current ||= nativeEvent.isTrusted
  }
  const isNew = target === 'new'
  const title = isNew ? 'New Agent' : 'Edit Agent'

  return createPortal(
    <>
      <Modal
        open={open && target !== null}
        label={title}
        layer="dialog"
        width={540}
        isDecision={entered}
        onPressBeside={() => slip(onCloseSettings)}
        onClose={() => slip(close)}
      >
        <header className={`head-row ${styles.wizardHead}`}>
          <h2 className="title">{title}</h2>
          <CloseBtn label="Close the wizard" onClick={close} />
        </header>
        <div
          className={styles.entry}
          onInputCapture={notice}
          onClickCapture={notice}
          onKeyDownCapture={notice}
        >
          <AgentWizard
            key={isNew ? 'new' : target?.id}
            initial={isNew || !target ? undefined : target}
            providers={providers.value ?? []}
            workspaceId={DEFAULT_WS_ID}
            onDone={() => {
              close()
              void agents.again()
            }}
            onCancel={close}
            onChanged={changed => setEntered(changed && touched.current)}
          />
        </div>
      </Modal>
      <Confirmation
        open={leaving !== null}
        regId="settings.discard-agent"
        title={isNew ? 'Discard this agent?' : 'Discard your changes?'}
        action="Discard"
        onConfirm={() => leaving?.()}
        onClose={() => setLeaving(null)}
      >
        <strong>What you have entered is lost.</strong> To keep it, go on to the last step and save.
      </Confirmation>
    </>,
    document.body,
  )
}
