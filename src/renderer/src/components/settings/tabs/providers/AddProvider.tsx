/*
 * Offers a button that opens the form for a new provider, checks the entries and stores them.
 * Whether the form is open and what was entered are kept apart, so the form can close without
 * losing its draft. Storing can fail after the provider itself was created, so a failed try notes
 * what it left behind and the next one removes it first. The shared records are read again after
 * each try that got past the checks.
 */
import { type KeyboardEvent, useEffect, useRef } from 'react'
import { ErrorLine, RegButton, useAction, useControl } from '../../../../../shared/index.ts'
import {
  addressProblem,
  draftFor,
  lacksKey,
  type ProviderDraft,
  storeProvider,
} from '../../../providers/draft.ts'
import { AddressField, KeyField, ModelField, VendorField } from '../../../providers/fields.tsx'
import { VendorHint } from '../../../providers/VendorHint.tsx'
import { SETTINGS_VENDORS, vendorChoice } from '../../../providers/vendors.ts'
import { useRecords } from '../../../records/useRecords.ts'
import { useKept } from '../../kept.tsx'
import { useLostFocus } from '../../useLostFocus.ts'
import { idsOf } from './order.ts'
import styles from './Providers.module.css'

/**
 * Used by the button and by the open form alike. Only one of them is drawn at a time, so the id
 * isn't registered twice.
 */
const OPENER = 'settings.add-provider-2'
/**
 * One object for every reset. It must not be altered in place, or the next form would start with
 * the old entries.
 */
const blank = draftFor(vendorChoice('openai'))

interface AddProviderProps {
  /** The number of providers. */
  count: number | undefined
  onAdded(id: string): unknown
}

/** The form for another provider, or the button that opens it. */
export function AddProvider({ count, onAdded }: AddProviderProps) {
  const [open, setOpen] = useKept('providers.adding', false)
  const [draft, setDraft] = useKept('providers.new', blank)
  // For a provider that was stored: the draft has served its purpose and is emptied.
  const end = () => {
    setOpen(false)
    setDraft(blank)
  }
  // Calls off what the main process may still be doing for the form. The draft stays, and only the
  // Cancel button empties it as well.
  const cancel = () => {
    void window.tavik.providers.callOff()
    setOpen(false)
  }
  // Closes the form, but keeps what was entered: Escape can have been a mistake.
  const press = (event: KeyboardEvent) => {
    // An Escape that something inside the form has already used doesn't close the form too.
    if (event.key !== 'Escape' || event.defaultPrevented) return
    event.preventDefault()
    cancel()
  }
  return open ? (
    <NewProvider
      draft={draft}
      onChange={setDraft}
      onAdded={onAdded}
      onClose={end}
      onCancel={() => {
        cancel()
        setDraft(blank)
      }}
      onKeyDown={press}
    />
  ) : (
    <Opener count={count} onClick={() => setOpen(true)} />
  )
}

/**
 * Stands out as the main button only when the count is known to be 0. While it is undefined, the
 * providers are still unknown.
 */
function Opener({ count, onClick }: { count: number | undefined; onClick(): void }) {
  const button = useRef<HTMLButtonElement>(null)
  useLostFocus(button, count)
  return (
    <RegButton
      regId={OPENER}
      surface="settings"
      ref={button}
      className={`button ${styles.add} ${count === 0 ? 'primary' : ''}`}
      onClick={onClick}
    >
      + Add Provider
    </RegButton>
  )
}

interface NewProviderProps {
  draft: ProviderDraft
  onChange(draft: ProviderDraft): void
  onAdded(id: string): unknown
  onClose(): void
  onCancel(): void
  onKeyDown(event: KeyboardEvent): void
}

function NewProvider({ draft, onChange, onAdded, onClose, onCancel, onKeyDown }: NewProviderProps) {
  const { providers } = useRecords()
  const form = useRef<HTMLFormElement>(null)
  useLostFocus(form)
  // The open form has the button's id, since the chief may press it without knowing that the form is open.
  useControl(
    { id: OPENER, surface: 'settings', kind: 'button', label: 'Add Provider' },
    { getEl: () => form.current, invoke() {}, readState: () => ({ present: true, enabled: true }) },
  )

  /** A provider that was stored, but without its key. The next try replaces it. */
  const keyless = useRef<string>(undefined)
  // The checks come first, so a draft that is refused never reaches the main process. Their text
  // becomes `add.error`.
  const add = useAction(async () => {
    const wrong = lacksKey(draft) ? 'API key required for this provider' : addressProblem(draft)
    if (wrong) throw new Error(wrong)
    const { list, hasKey, remove } = window.tavik.providers
    // Asks again whether the key is missing, since the provider may have got one in the meantime
    // and must not be removed then.
    if (keyless.current && !(await hasKey(keyless.current))) await remove(keyless.current)
    // Taken after the removal and before storing, so that a new id can be told from the old ones.
    const before = idsOf(await list())
    try {
      const { id } = await storeProvider(draft)
      // Runs only after storing has succeeded. `onAdded` isn't waited for, so it can't turn a
      // stored provider into a failed try.
      onClose()
      void onAdded(id)
    } catch (error) {
      // With "a" before and "a" and "b" now, "b" is what the failed try left. If nothing new is
      // there, this is undefined and the next try removes nothing.
      keyless.current = idsOf(await list()).find(id => !before.includes(id))
      throw error
    } finally {
      await providers.again()
    }
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: a refusal pushes the buttons below the edge
  useEffect(() => {
    // The method is called only if it exists, since a DOM for tests such as jsdom lacks it.
    form.current?.scrollIntoView?.({ block: 'nearest' })
  }, [add.error])
  // The button is only marked with `aria-disabled` and can still be pressed, so a second press
  // during a try has to be stopped here.
  const submit = () => (add.underWay ? undefined : add.run())

  const field = { surface: 'settings', draft, onChange }
  return (
    <form ref={form} className={styles.form} onSubmit={event => event.preventDefault()} onKeyDown={onKeyDown}>
      <ErrorLine>{add.error}</ErrorLine>
      <VendorField {...field} regId="settings.provider-vendor" vendors={SETTINGS_VENDORS} />
      <VendorHint vendor={draft.vendor} />
      <AddressField {...field} regId="settings.base-address" />
      <ModelField {...field} regId="settings.default-model" placeholder="Default model" />
      <KeyField {...field} regId="settings.api-key" placeholder="API key" />
      <div className={styles.buttons}>
        <RegButton regId="settings.cancel-4" surface="settings" className="button" onClick={onCancel}>
          Cancel
        </RegButton>
        <RegButton
          regId="settings.add-provider"
          surface="settings"
          type="submit"
          className="button primary"
          aria-disabled={add.underWay}
          onClick={submit}
        >
          {add.underWay ? 'Adding…' : 'Add Provider'}
        </RegButton>
      </div>
    </form>
  )
}
