import { type KeyboardEvent, useState } from 'react'
import { RegButton, RegField, useAction } from '../../../../../shared/index.ts'
import { ErrorLine } from '../../ErrorLine.tsx'
import styles from './Providers.module.css'

interface NewKeyProps {
  /** The provider's. */
  id: string
  onClose(): void
  onStored(): void
}

/** Takes another key for a provider that has lost its own, or whose vendor refuses it. */
export function NewKey({ id, onClose, onStored }: NewKeyProps) {
  const [key, setKey] = useState('')
  const store = useAction(async () => {
    if (!key.trim()) throw new Error('Enter the key first.')
    await window.tavik.providers.setKey(id, key)
    onStored()
  })
  // The drawer around it stays open.
  const press = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return
    event.preventDefault()
    onClose()
  }

  return (
    <form className={styles.newKey} onSubmit={event => event.preventDefault()}>
      <RegField
        regId={`settings.new-key.${id}`}
        surface="settings"
        label="New API key"
        placeholder="API key"
        type="password"
        autoComplete="off"
        className="field small"
        ref={focus}
        value={key}
        onChange={event => setKey(event.target.value)}
        onKeyDown={press}
      />
      <RegButton regId={`settings.cancel-key.${id}`} surface="settings" className="button" onClick={onClose}>
        Cancel
      </RegButton>
      <RegButton
        regId={`settings.save-key.${id}`}
        surface="settings"
        type="submit"
        className="button primary"
        onClick={store.run}
      >
        Save key
      </RegButton>
      <ErrorLine>{store.error}</ErrorLine>
    </form>
  )
}

const focus = (field: HTMLInputElement | null) => field?.focus()
