import { type FocusEvent, type ReactNode, useRef } from 'react'
import { RegButton, type RegButtonProps } from '../../../shared/index.ts'
import { usePressBeside } from './beside.ts'
import styles from './Menu.module.css'
import { useLayer } from './useLayer.ts'

interface MenuProps {
  open: boolean
  onClose(): void
  /** The button that opens and closes it. */
  opener: ReactNode
  children: ReactNode
}

/** A small list that hangs below its button's right edge and closes when the user turns to anything else. */
export function Menu({ open, onClose, opener, children }: MenuProps) {
  const anchor = useRef<HTMLDivElement>(null)
  usePressBeside(anchor, open, onClose)
  const closeWhenLeft = (event: FocusEvent) => {
    if (open && !event.currentTarget.contains(event.relatedTarget)) onClose()
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only notices where the focus goes
    <div ref={anchor} className={styles.anchor} onBlur={closeWhenLeft}>
      {opener}
      {open && <List onClose={onClose}>{children}</List>}
    </div>
  )
}

export const MenuItem = (props: RegButtonProps) => <RegButton {...props} className={styles.item} />

function List({ onClose, children }: Pick<MenuProps, 'onClose' | 'children'>) {
  const list = useRef<HTMLDivElement>(null)
  useLayer(list, { onClose, holdsFocus: false })
  return (
    <div ref={list} className={styles.list} tabIndex={-1} data-layer="menu">
      {children}
    </div>
  )
}
