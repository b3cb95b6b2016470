/*
 * Draws text fields from a list of field definitions; the parent holds the values and gets a whole
 * new record at each change.
 */
import { RegField, type RegFieldProps } from '../../../../../shared/index.ts'
import { Captioned } from '../../../controls/Captioned.tsx'
import type { CredentialField } from './credentialFields.ts'

export type Entered = Readonly<Record<string, string>>

interface CredentialInputsProps {
  regId: string
  fields: readonly CredentialField[]
  entered: Entered
  onChange(entered: Entered): void
}

/** The fields for keys and passwords, each with its label. */
export function CredentialInputs({ regId, fields, entered, onChange }: CredentialInputsProps) {
  // The first field gets the plain regId and the first focus. With regId 'settings.x', a second
  // field with the key 'token' becomes 'settings.x.token'.
  return fields.map(({ key, label, placeholder, kind }, index) => (
    <Captioned key={key} caption={label}>
      <TextField
        regId={index === 0 ? regId : `${regId}.${key}`}
        data-first-focus={index === 0 || undefined}
        label={label}
        placeholder={placeholder}
        type={kind === 'secret' ? 'password' : 'text'}
        holdsSecret={kind === 'address'}
        value={entered[key] ?? ''}
        onChange={event => onChange({ ...entered, [key]: event.target.value })}
      />
    </Captioned>
  ))
}

type TextFieldProps = Omit<Extract<RegFieldProps, { multiline?: false }>, 'surface'>

/**
 * The given props come last, so a caller can override these defaults, but the type keeps it from
 * passing another surface.
 */
export const TextField = (props: TextFieldProps) => (
  <RegField surface="settings" className="field" autoComplete="off" spellCheck={false} {...props} />
)
