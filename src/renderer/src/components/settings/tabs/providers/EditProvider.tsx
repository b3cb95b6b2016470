/*
 * Shows a form that changes a provider's base address, default model and key, and sends only what
 * differs from the stored provider. The address and model start from the stored values, while the
 * key starts empty, which means that it stays as it is. Saving is one action: check the address,
 * work out the changes, send them, clear the notes on begun text, then call onStored. An error on
 * the way skips the rest and appears in the error line, with the form still open. Cancel and
 * Escape share one way out, which calls off the provider's update and closes.
 */
import { type KeyboardEvent, useId, useState } from 'react'
import type { ProviderConfig } from '../../../../../../contract/index.ts'
import { ErrorLine, RegButton, RegField, useAction, useRequest } from '../../../../../shared/index.ts'
import { noteText } from '../../../../lib/begun.ts'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import { addressProblem } from '../../../providers/draft.ts'
import { asksAddress, vendorChoice } from '../../../providers/vendors.ts'
import styles from './Providers.module.css'

interface EditProviderProps {
  provider: ProviderConfig
  /** Set if the key is missing or refused. Its field then gets the focus. */
  wantsKey: boolean
  onClose(): void
  /**
   * Called only after the update has gone through. Leaving without saving goes to onClose instead.
   */
  onStored(): void
}

/** The form for a provider's default model and key. If the user has given its address, that can be changed, too. */
export function EditProvider({ provider, wantsKey, onClose, onStored }: EditProviderProps) {
  const { id, name, vendor, type } = provider
  const hasAddress = asksAddress(vendor)
  const [address, setAddress] = useState(provider.baseUrl ?? '')
  const [model, setModel] = useState(provider.defaultModel)
  const [key, setKey] = useState('')
  // These are only suggestions for the model field. If they can't be read, the list stays empty
  // and any name can still be typed.
  const models = useRequest(() => window.tavik.providers.listModels(id), [id])
  const listId = useId()

  const store = useAction(async () => {
    // Whatever the vendor is, its address is checked by the rules for 'custom'. Without an address
    // field this is false, and the check is skipped.
    const wrong = hasAddress && addressProblem({ vendor: vendorChoice('custom'), address })
    if (wrong) throw new Error(wrong)
    const baseUrl = hasAddress && address.trim() !== provider.baseUrl ? address.trim() : undefined
    // undefined means unchanged and is left out below. With 'm1' stored, 'm1 ' is trimmed to the
    // same name and not sent, while an emptied field gives '', which is sent as a change.
    const defaultModel = model.trim() === provider.defaultModel ? undefined : model.trim()
    const changes = {
      ...(baseUrl !== undefined && { baseUrl }),
      ...(defaultModel !== undefined && { defaultModel }),
    }
    // A key field left empty, or holding only blanks, becomes undefined here, so it isn't sent as
    // an empty key.
    await window.tavik.providers.update(id, changes, key.trim() || undefined)
    // The form shows them again, and they aren't begun any more.
    for (const field of ['address', 'model']) noteText(`settings.new-${field}.${id}`)
    onStored()
  })
  const cancel = () => {
    // Not awaited, so the form closes at once.
    void window.tavik.providers.callOff(id)
    onClose()
  }
  // Escape closes only this form, and not the drawer around it.
  const press = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return
    event.preventDefault()
    cancel()
  }

  // Spread before a field's own props, so that the address field can replace className with its
  // wider set.
  const field = {
    surface: 'settings',
    autoComplete: 'off',
    spellCheck: false,
    className: 'field small',
  }
  // Enter in a field makes the browser click the submit button, and that click runs the action.
  // The form's own submit is prevented, as it would load the page anew.
  return (
    <form className={styles.edit} onSubmit={event => event.preventDefault()} onKeyDown={press}>
      {hasAddress && (
        <RegField
          {...field}
          regId={`settings.new-address.${id}`}
          label={`Base address of ${name}`}
          placeholder="https://models.example.com/v1"
          className={`field small ${styles.address}`}
          value={address}
          onChange={event => setAddress(event.target.value)}
        />
      )}
      <RegField
        {...field}
        regId={`settings.new-model.${id}`}
        label={`Default model of ${name}`}
        placeholder="The first model that it has"
        list={listId}
        ref={wantsKey ? undefined : focus}
        value={model}
        onChange={event => setModel(event.target.value)}
      />
      <datalist id={listId}>
        {models.value?.map(each => (
          <option key={each.id} value={each.id} />
        ))}
      </datalist>
      {(type === 'cloud' || hasAddress) && (
        <RegField
          {...field}
          regId={`settings.new-key.${id}`}
          label={`New API key of ${name}`}
          placeholder={wantsKey ? 'API key' : 'New API key'}
          type="password"
          aria-invalid={store.error?.includes('refused the key')}
          ref={wantsKey ? focus : undefined}
          value={key}
          onChange={event => setKey(event.target.value)}
        />
      )}
      <ErrorLine>{store.error}</ErrorLine>
      <div className={styles.buttons}>
        <RegButton
          regId={`settings.cancel-edit.${id}`}
          surface="settings"
          className="button"
          onClick={cancel}
        >
          Cancel
        </RegButton>
        <WorkButton
          regId={`settings.save-edit.${id}`}
          surface="settings"
          type="submit"
          className="button primary"
          underWay={store.underWay}
          onClick={store.run}
        >
          {store.underWay ? 'Saving…' : 'Save'}
        </WorkButton>
      </div>
    </form>
  )
}

/**
 * Has to stay outside the component. React calls a ref again whenever it is another function, so
 * one made during rendering would take the focus back at each keystroke. It gets null when the
 * field goes away.
 */
const focus = (field: HTMLInputElement | null) => field?.focus()
