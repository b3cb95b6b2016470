import { AnimatePresence, domAnimation, LazyMotion, useIsPresent, useReducedMotion } from 'motion/react'
import * as m from 'motion/react-m'
import { type ReactNode, useRef } from 'react'
import { isStrayClick, RegClickable, shouldShowWindowControls } from '../../../shared/index.ts'
import { wouldLoseTexts } from '../../lib/begun.ts'
import { currentPlatform } from '../../lib/platform.ts'
import styles from './Modal.module.css'
import { useLayer } from './useLayer.ts'

interface ModalProps {
  /** What a screen reader calls it. */
  label: string
  /** Its place among the page's layers: sheets and settings slide in from the right edge, dialogs stand free. */
  layer: 'sheet' | 'settings' | 'dialog'
  width: number
  readSurface?: string
  /** The id of the control that opens it. */
  opener?: string
  /** To close it is a decision, so only the user may do that. */
  isDecision?: boolean
  /** What is half written in it is still there when it is opened again. */
  keepsTexts?: boolean
  /** The control id of the darkened page, where that closes the layer for the chief too. */
  backdropId?: string
  /** What a press beside a dialog does, unless it would lose texts; without it, nothing. */
  onPressBeside?(): void
  onClose(): void
  children: ReactNode
}

/** A drawer, sheet or dialog over the darkened page, shown while `open`. */
export function Modal({ open, ...props }: ModalProps & { open: boolean }) {
  return (
    <LazyMotion features={domAnimation}>
      <AnimatePresence>{open && <OpenModal {...props} />}</AnimatePresence>
    </LazyMotion>
  )
}

function OpenModal({
  label,
  layer,
  width,
  readSurface,
  opener,
  isDecision,
  keepsTexts,
  backdropId,
  onPressBeside,
  onClose,
  children,
}: ModalProps) {
  const panel = useRef<HTMLDivElement>(null)
  const present = useIsPresent()
  const still = useReducedMotion()
  useLayer(panel, { onClose, open: present })

  // A press beside it may only have been meant to bring the window to the front. Sheets keep what was begun in them.
  const pressBeside = () => {
    const losesNothing = isDecision || layer === 'sheet' || !panel.current || !wouldLoseTexts(panel.current)
    if (losesNothing) (layer === 'dialog' ? onPressBeside : backdropId ? undefined : onClose)?.()
  }
  const { away, here, transition } = layer === 'dialog' ? appearing : slidingFrom(width)
  return (
    <div
      className={styles.layer}
      data-layer={layer}
      data-below-window-buttons={
        (layer !== 'dialog' && shouldShowWindowControls(currentPlatform())) || undefined
      }
      data-opener={opener}
      data-decision={isDecision || undefined}
      data-keeps-texts={keepsTexts || undefined}
      inert={!present}
    >
      <m.div
        className={styles.backdrop}
        initial={{ opacity: 0 }}
        animate={{ opacity: 1 }}
        exit={{ opacity: 0 }}
        transition={{ duration: still ? 0 : 0.2 }}
        // The second half of a double click on what has opened this neither takes the focus nor closes it.
        onMouseDown={event => event.preventDefault()}
        onClick={event => isStrayClick(layer, event) || pressBeside()}
      >
        {backdropId && (
          <RegClickable regId={backdropId} className={styles.closing} tabIndex={-1} onClick={onClose} />
        )}
      </m.div>
      <m.div
        ref={panel}
        className={styles.panel}
        style={{ width }}
        role="dialog"
        aria-modal="true"
        aria-label={label}
        tabIndex={-1}
        data-tvk-read-surface={readSurface}
        initial={away}
        animate={here}
        exit={away}
        transition={still ? { duration: 0 } : transition}
      >
        {children}
      </m.div>
    </div>
  )
}

const appearing = {
  away: { opacity: 0, scale: 0.97 },
  here: { opacity: 1, scale: 1 },
  transition: { duration: 0.18 },
}

const slidingFrom = (x: number) => ({
  away: { x },
  here: { x: 0 },
  transition: { type: 'spring', stiffness: 350, damping: 35 } as const,
})
