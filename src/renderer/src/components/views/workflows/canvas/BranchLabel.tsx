/*
 * Asks for a label in a dialog and passes it, trimmed, to the caller, who makes the connection.
 * The dialog doesn't close itself after that: the caller decides by `open`, so a failed attempt
 * can leave the question and its error on screen.
 */
import { useState } from 'react'
import { ErrorLine } from '../../../../../shared/ErrorLine.tsx'
import { RegField, useAction } from '../../../../../shared/index.ts'
import { Modal } from '../../../layers/Modal.tsx'
import { Btn } from '../form/Btn.tsx'
import styles from './Canvas.module.css'

interface BranchLabelProps {
  /**
   * May return an outcome or a promise of one. The action below takes it as its own result, which
   * is how an error from connecting gets to the error line.
   */
  onConnect(label: string): unknown
  onClose(): void
}

/** Asks which answer of a decision a new connection stands for. */
export const BranchLabel = ({ open, ...props }: BranchLabelProps & { open: boolean }) => (
  <Modal open={open} label="Branch Label" layer="dialog" width={340} onClose={props.onClose}>
    <Question {...props} />
  </Modal>
)

function Question({ onConnect, onClose }: BranchLabelProps) {
  const [label, setLabel] = useState('')
  const { run, error, underWay } = useAction(async () =>
    label.trim() ? onConnect(label.trim()) : { ok: false, error: 'The branch needs a label.' },
  )
  return (
    <form
      className={styles.question}
      onSubmit={event => {
        event.preventDefault()
        // The same conditions as on the Connect button, since a submit event doesn't have to come
        // from there.
        if (label.trim() && !underWay) void run()
      }}
    >
      <h2 className="title">Branch Label</h2>
      <p className="second">Enter the branch label for this decision edge:</p>
      <RegField
        regId="workflows.e-g-yes-no-approve"
        surface="workflows"
        className="field"
        placeholder="e.g. Yes / No / Approve"
        data-first-focus
        value={label}
        onChange={event => setLabel(event.target.value)}
      />
      <ErrorLine>{error}</ErrorLine>
      <div className={styles.answers}>
        <Btn regId="workflows.connect-cancel" variant="ghost" onClick={onClose}>
          Cancel
        </Btn>
        <Btn regId="workflows.connect" disabled={!label.trim() || underWay} onClick={run}>
          Connect
        </Btn>
      </div>
    </form>
  )
}
