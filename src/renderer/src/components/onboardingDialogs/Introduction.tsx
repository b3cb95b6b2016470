import type { ReactNode } from 'react'
import { Modal } from '../layers/Modal.tsx'
import styles from './Dialog.module.css'

interface IntroductionProps {
  open: boolean
  label: string
  onClose(): void
  children: ReactNode
}

/** The dialog around an introduction. A press beside it does nothing, but Escape puts it off until later. */
export function Introduction({ open, label, onClose, children }: IntroductionProps) {
  return (
    <Modal open={open} label={label} layer="dialog" width={520} onClose={onClose}>
      {children}
      <p className={`second ${styles.later}`}>Press Esc to do this later.</p>
    </Modal>
  )
}
