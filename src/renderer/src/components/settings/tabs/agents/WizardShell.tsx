import { createPortal } from 'react-dom'
import { AgentWizard } from '../../../agentWizard/index.ts'
import { Modal } from '../../../layers/Modal.tsx'
import { useRecords } from '../../../layout/records.ts'
import { CloseBtn } from '../../CloseBtn.tsx'
import styles from './Agents.module.css'
import { useWizardTarget } from './targets.ts'

interface WizardShellProps {
  /** False while the drawer leaves. */
  open: boolean
  onCloseSettings(): void
}

/** The dialog in which agents are hired and edited. It stands over the drawer, not in it. */
export function WizardShell({ open, onCloseSettings }: WizardShellProps) {
  const { agents, providers } = useRecords()
  const [target, setTarget] = useWizardTarget()
  const close = () => setTarget(null)
  const isNew = target === 'new'
  const title = isNew ? 'New Agent' : 'Edit Agent'

  return createPortal(
    <Modal
      open={open && target !== null}
      label={title}
      layer="dialog"
      width={540}
      onPressBeside={onCloseSettings}
      onClose={close}
    >
      <header className={`head-row ${styles.wizardHead}`}>
        <h2 className="title">{title}</h2>
        <CloseBtn label="Close the wizard" onClick={close} />
      </header>
      <AgentWizard
        key={isNew ? 'new' : target?.id}
        initial={isNew || !target ? undefined : target}
        providers={providers.value ?? []}
        workspaceId="ws-default"
        onDone={() => {
          close()
          void agents.again()
        }}
        onCancel={close}
      />
    </Modal>,
    document.body,
  )
}
