import type { ReactNode } from 'react'
import { ErrorLine, isFailure, RegButton, useAction } from '../../../shared/index.ts'
import styles from './Confirmation.module.css'
import { Modal } from './Modal.tsx'

interface ConfirmationProps {
  /** The control that asked; its two answers end in ".confirm" and ".cancel". */
  regId: string
  /** The id of the red button, where it has one of its own. */
  confirmId?: string
  title: string
  /** What will be gone, the consequence in bold. */
  children: ReactNode
  /** What the red button says. */
  action: string
  /** And what it says while that is under way. */
  actionUnderWay?: string
  /** Closes the question unless it fails; then the sentence stands in it. */
  onConfirm(): unknown
  onClose(): void
}

/** Asks before something is deleted. Show it beside a sheet, not inside: a sheet moves what is fixed within it. */
export function Confirmation({ open, ...props }: ConfirmationProps & { open: boolean }) {
  return (
    <Modal open={open} label={props.title} layer="dialog" width={420} onClose={props.onClose}>
      <Question {...props} />
    </Modal>
  )
}

function Question({
  regId,
  confirmId = `${regId}.confirm`,
  title,
  children,
  action,
  actionUnderWay = action,
  onConfirm,
  onClose,
}: ConfirmationProps) {
  const { run, error, underWay } = useAction(async () => onConfirm())
  const confirm = async () => {
    const answer = await run()
    if (!isFailure(answer)) onClose()
    return answer
  }
  return (
    <div className={styles.question}>
      <h2 className={styles.title}>{title}</h2>
      <p className={styles.text}>{children}</p>
      <div className={styles.foot}>
        <ErrorLine>{error}</ErrorLine>
        <div className={styles.answers}>
          <RegButton
            regId={`${regId}.cancel`}
            className="button"
            data-first-focus
            disabled={underWay}
            onClick={onClose}
          >
            Cancel
          </RegButton>
          <RegButton regId={confirmId} className="button destructive" disabled={underWay} onClick={confirm}>
            {underWay ? actionUnderWay : action}
          </RegButton>
        </div>
      </div>
    </div>
  )
}
