import { useEffect, useRef } from 'react'
import { RegButton } from '../../../shared/index.ts'
import { NameForm } from './NameForm.tsx'
import styles from './ProjectSwitcher.module.css'
import type { OpenSwitcher } from './useSwitcher.ts'

interface NewEntryProps {
  switcher: OpenSwitcher
  /** The ids of the button that opens the form, of its field and of its own button. */
  ids: readonly [opener: string, field: string, button: string]
  caption: string
  placeholder: string
  open: boolean
  onOpen(): void
  onAdd(): unknown
}

/** A button that turns into the form for a new client or project. */
export function NewEntry({ switcher, ids, caption, placeholder, open, onOpen, onAdd }: NewEntryProps) {
  const [openerId, fieldId, buttonId] = ids
  const opener = useRef<HTMLButtonElement>(null)
  const wasOpen = useRef(open)
  useEffect(() => {
    if (wasOpen.current && document.activeElement === document.body) opener.current?.focus()
    wasOpen.current = open
  }, [open])

  if (open) {
    return (
      <NameForm
        openerId={openerId}
        fieldId={fieldId}
        buttonId={buttonId}
        button="Add"
        label={placeholder}
        placeholder={placeholder}
        value={switcher.newName}
        onType={switcher.setNewName}
        onSubmit={onAdd}
      />
    )
  }
  return (
    <RegButton
      ref={opener}
      regId={`projectSwitcher.${openerId}`}
      surface="projectSwitcher"
      className={styles.opener}
      onClick={onOpen}
    >
      {caption}
    </RegButton>
  )
}
