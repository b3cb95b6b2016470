import { type ReactNode, useId } from 'react'
import { ErrorLine, Icon, RegButton } from '../../../shared/index.ts'
import { Modal } from './Modal.tsx'
import styles from './Sheet.module.css'

interface SheetContentProps {
  /** The control id of its close button. */
  closeId: string
  /** Small marks over the title. */
  marks?: ReactNode
  title: string
  /** The agent whose work it shows. */
  workOf?: string
  /** The mono line under the title. */
  about: ReactNode
  children: ReactNode
  /** A question that a button has opened, over the buttons. */
  question?: ReactNode
  buttons: ReactNode
  /** Why the last button's work failed. */
  error: string | null
  onClose(): void
}

interface SheetProps extends SheetContentProps {
  /** What a screen reader calls it. */
  label: string
  width?: number
}

/** One record to be read, in a sheet over the window: what it is, its text, and what can be done with it. */
export function Sheet({ open, label, width = 480, onClose, ...props }: SheetProps & { open: boolean }) {
  return (
    <Modal open={open} label={label} layer="sheet" width={width} onClose={onClose}>
      <SheetContent onClose={onClose} {...props} />
    </Modal>
  )
}

/** The content of a sheet by itself, for one whose parts share some state. */
export function SheetContent({ onClose, ...props }: SheetContentProps) {
  const title = useId()
  return (
    <>
      <header className={styles.head}>
        <div className={styles.marks}>{props.marks}</div>
        <h2 id={title} className={styles.title} dir="auto" data-tvk-work-of={props.workOf}>
          {props.title}
        </h2>
        <p className={`value ${styles.about}`}>{props.about}</p>
      </header>
      <RegButton
        regId={props.closeId}
        label="Close"
        className={`icon-button ${styles.close}`}
        onClick={onClose}
      >
        <Icon name="cross" size={16} />
      </RegButton>
      <section
        // Another record begins at its top.
        key={props.title}
        className={styles.body}
        aria-labelledby={title}
        data-tvk-work-of={props.workOf}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the usual keys scroll it from the start
        tabIndex={0}
        data-first-focus
      >
        {props.children}
      </section>
      <footer className={styles.foot}>
        <ErrorLine>{props.error}</ErrorLine>
        {props.question && <div className={styles.buttons}>{props.question}</div>}
        <div className={styles.buttons}>{props.buttons}</div>
      </footer>
    </>
  )
}
