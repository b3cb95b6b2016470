import type { Workflow } from '../../../../../../contract/index.ts'
import { Modal } from '../../../layers/Modal.tsx'
import { Btn } from '../form/Btn.tsx'

/** What the wizard was opened for; each press of its buttons is an opening of its own. */
export interface Opening {
  /** The workflow that is to be changed, with its steps as text. Without it, a new one is made. */
  readonly enhanced?: { readonly workflow: Workflow; readonly seed: string }
}

interface WizardProps {
  opening: Opening | null
  /** The draft is stored: it is to be opened. */
  onSaved(workflow: Workflow): void
  onClose(): void
}

/** Makes a workflow from a description, together with the user. */
export function Wizard({ opening, onClose }: WizardProps) {
  return (
    <Modal open={opening !== null} label="Generate workflow" layer="dialog" width={560} onClose={onClose}>
      <div className="view-body">
        <p className="empty">Workflows can’t be generated yet.</p>
        <Btn regId="workflows.cancel-3" variant="ghost" onClick={onClose}>
          Cancel
        </Btn>
      </div>
    </Modal>
  )
}
