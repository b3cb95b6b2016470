/*
 * Shows a short form that stores another key for a provider and, for a 'custom' vendor, its base
 * address as well. Saving first checks the address, then whether there is anything to store, and
 * only then writes: the address first, the key second. onStored is called when both are done, and
 * an error at any step skips those after it and is shown below the buttons.
 */
import { type KeyboardEvent, useState } from 'react'
import type { ProviderConfig } from '../../../../../../contract/index.ts'
import { RegButton, RegField, useAction } from '../../../../../shared/index.ts'
import { ErrorLine } from '../../../controls/ErrorLine.tsx'
import { addressProblem } from '../../../providers/draft.ts'
import { vendorChoice } from '../../../providers/vendors.ts'
import styles from './Providers.module.css'

interface NewKeyProps {
  provider: ProviderConfig
  /** Without one, an address alone is of no use. */
  hasKey: boolean
  onClose(): void
  onStored(): void
}

/** Takes another key for a provider, and another address where the user has given it. */
export function NewKey({ provider: { id, vendor, baseUrl }, hasKey, onClose, onStored }: NewKeyProps) {
  const isCustom = vendor === 'custom'
  const [address, setAddress] = useState(baseUrl ?? '')
  const [key, setKey] = useState('')
  const store = useAction(async () => {
    const wrong = isCustom && addressProblem({ vendor: vendorChoice('custom'), address })
    if (wrong) throw new Error(wrong)
    // A blank key is accepted only for a custom provider that already has one, since then the
    // address alone is worth storing. If isCustom is true but hasKey is false, this throws before
    // anything is written.
    if (!key.trim() && !(isCustom && hasKey)) throw new Error('Enter the key first.')
    if (isCustom) await window.tavik.providers.update(id, { baseUrl: address.trim() })
    // Skipped for a blank key, so the one already stored isn't overwritten.
    if (key.trim()) await window.tavik.providers.setKey(id, key)
    onStored()
  })
  // The drawer around it stays open.
  const press = (event: KeyboardEvent) => {
    // This listens on the input fields and not on the form, so Escape on one of the buttons
    // doesn't come through here.
    if (event.key !== 'Escape') return
    event.preventDefault()
    onClose()
  }

  return (
    <form className={styles.newKey} onSubmit={event => event.preventDefault()}>
      {isCustom && (
        <RegField
          regId={`settings.new-address.${id}`}
          surface="settings"
          label="Base address"
          placeholder="https://models.example.com/v1"
          autoComplete="off"
          spellCheck={false}
          className={`field small ${styles.address}`}
          ref={focus}
          value={address}
          onChange={event => setAddress(event.target.value)}
          onKeyDown={press}
        />
      )}
      <RegField
        regId={`settings.new-key.${id}`}
        surface="settings"
        label="New API key"
        placeholder={isCustom && hasKey ? 'API key, if it is another one' : 'API key'}
        type="password"
        autoComplete="off"
        className="field small"
        ref={isCustom ? undefined : focus}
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
        {isCustom ? 'Save' : 'Save key'}
      </RegButton>
      <ErrorLine>{store.error}</ErrorLine>
    </form>
  )
}

/**
 * The same function at each render, so React calls it only when a field appears or goes away. The
 * address gets it for a custom provider, and the key otherwise.
 */
const focus = (field: HTMLInputElement | null) => field?.focus()
