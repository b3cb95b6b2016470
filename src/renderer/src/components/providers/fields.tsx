import { RegField } from '../../../shared/index.ts'
import { Captioned } from '../controls/Captioned.tsx'
import { RegSelect } from '../controls/RegSelect.tsx'
import { draftFor, isLocal, type ProviderDraft } from './draft.ts'
import type { VendorChoice } from './vendors.ts'

interface FieldProps {
  regId: string
  surface: string
  draft: ProviderDraft
  onChange(draft: ProviderDraft): void
}

/**
 * The choice of a vendor. Its default model is then filled in, and what has been entered stays. Only a server whose
 * address the user names, and that needs no key, doesn't get one that was meant for a vendor.
 */
export function VendorField({
  regId,
  surface,
  draft,
  onChange,
  vendors,
}: FieldProps & { vendors: readonly VendorChoice[] }) {
  const choose = (id: string) => {
    const vendor = vendors.find(each => each.id === id)
    if (!vendor) throw new Error(`The vendors to choose from are ${vendors.map(each => each.id).join(', ')}.`)
    const apiKey = vendor.address ? draft.apiKey : ''
    onChange({ ...draft, vendor, model: draftFor(vendor).model, apiKey })
  }
  return (
    <Captioned caption="Provider">
      <RegSelect
        regId={regId}
        surface={surface}
        label="Provider"
        className="field"
        value={draft.vendor.id}
        onChange={event => choose(event.target.value)}
      >
        {vendors.map(({ id, label }) => (
          <option key={id} value={id}>
            {label}
          </option>
        ))}
      </RegSelect>
    </Captioned>
  )
}

export function ModelField({ draft, onChange, ...field }: FieldProps & { placeholder: string }) {
  return (
    <Captioned caption="Default model">
      <RegField
        {...field}
        label="Default model"
        className="field"
        autoComplete="off"
        spellCheck={false}
        value={draft.model}
        onChange={event => onChange({ ...draft, model: event.target.value })}
      />
    </Captioned>
  )
}

/** The field for the base address. Only vendors without an address of their own have it. */
export function AddressField({ draft, onChange, ...field }: FieldProps) {
  if (draft.vendor.address) return null
  return (
    <Captioned caption="Base address">
      <RegField
        {...field}
        label="Base address"
        placeholder="https://models.example.com/v1"
        className="field"
        autoComplete="off"
        spellCheck={false}
        value={draft.address}
        onChange={event => onChange({ ...draft, address: event.target.value })}
      />
    </Captioned>
  )
}

export function KeyField({ draft, onChange, ...field }: FieldProps & { placeholder: string }) {
  return (
    <Captioned caption={isLocal(draft) ? 'API key (optional)' : 'API key'}>
      <RegField
        {...field}
        label="API key"
        type="password"
        className="field"
        autoComplete="off"
        value={draft.apiKey}
        onChange={event => onChange({ ...draft, apiKey: event.target.value })}
      />
    </Captioned>
  )
}
