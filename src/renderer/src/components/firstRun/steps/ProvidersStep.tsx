import { useEffect, useState } from 'react'
import type { ProviderConfig } from '../../../../../contract/index.ts'
import { messageOf, useAction, useLatest } from '../../../../shared/index.ts'
import {
  addressProblem,
  draftFor,
  faultOfProvider,
  lacksKey,
  type ProviderDraft,
  storeProvider,
} from '../../providers/draft.ts'
import { AddressField, KeyField, ModelField, VendorField } from '../../providers/fields.tsx'
import { VendorHint } from '../../providers/VendorHint.tsx'
import { PIPELINE_VENDORS, vendorChoice } from '../../providers/vendors.ts'
import { Next, Step, Text } from '../Step.tsx'
import styles from './steps.module.css'

interface ProvidersStepProps {
  /** Called with the id of a provider that has just answered. */
  onComplete(id: string): void
}

/** Connects a provider. It only goes on with one that answers, whether that is new or was there already. */
export function ProvidersStep({ onComplete }: ProvidersStepProps) {
  const [checked, setChecked] = useState(false)
  const [draft, setDraft] = useState<ProviderDraft>(() => draftFor(vendorChoice('anthropic')))
  const [empty, setEmpty] = useState<string>()
  const complete = useLatest(onComplete)

  useEffect(() => {
    let here = true
    findProven(setEmpty)
      .then(async proven => proven ?? (await findLocal()))
      .then(
        found => {
          if (!here) return
          if (typeof found === 'string') return complete.current(found)
          if (found) setDraft(found)
          setChecked(true)
        },
        error => {
          console.warn(`[Onboarding] existing providers could not be checked: ${messageOf(error)}`)
          setChecked(true)
        },
      )
    return () => {
      here = false
    }
  }, [complete])

  const [asked, setAsked] = useState(draft.vendor)
  const connect = useAction(async () => {
    setAsked(draft.vendor)
    const wrong = problemOf(draft)
    if (wrong) throw new Error(wrong)
    complete.current(await connectProvider(draft))
  })

  if (!checked) {
    return (
      <Step key="checking" title="INTELLIGENCE PROVIDERS" actions={null}>
        <p className={`caption pulse ${styles.checking}`} role="status">
          CHECKING PROVIDERS...
        </p>
      </Step>
    )
  }

  const { vendor } = draft
  const error = vendor === asked ? connect.error : null
  const field = { surface: 'onboarding', draft, onChange: setDraft }
  return (
    <Step
      key="form"
      title="INTELLIGENCE PROVIDERS"
      error={error || (empty && withoutCredit(empty))}
      actions={
        <Next regId="onboarding.save" disabled={connect.underWay || lacksKey(draft)} onClick={connect.run}>
          {connect.underWay ? 'CONNECTING...' : 'CONNECT PROVIDER →'}
        </Next>
      }
    >
      <Text>
        DuvevOV needs at least one AI provider to dispatch tasks. Connect your first API key to continue.
      </Text>
      <VendorHint vendor={vendor} />
      <VendorField {...field} regId="onboarding.vendor" vendors={PIPELINE_VENDORS} />
      <AddressField {...field} data-first-focus regId="onboarding.base-address" />
      {!vendor.local && (
        <KeyField
          {...field}
          data-first-focus
          regId="onboarding.api-key"
          aria-invalid={error?.startsWith(REJECTED)}
          placeholder={`Your ${vendor.label} API key`}
        />
      )}
      <ModelField
        {...field}
        regId="onboarding.model"
        placeholder={vendor.local ? 'e.g. llama3.2' : 'e.g. claude-sonnet-4-6'}
      />
    </Step>
  )
}

const withoutCredit = (name: string) =>
  `Your credit at ${name} was used up. Connect another provider, or enter the same key once you have added some.`

/** The id of a provider with a key that answers already. */
async function findProven(onWithoutCredit: (name: string) => void): Promise<string | null> {
  const { providers } = window.tavik
  for (const { id, name, enabled, refusal } of await providers.list()) {
    if (!enabled || !(await providers.hasKey(id))) continue
    // This provider would pass the test, and then refuse the first task.
    if (refusal?.fault === 'credit') {
      onWithoutCredit(name)
      continue
    }
    const { available, error } = await providers.test(id)
    if (available) {
      console.log(`[Onboarding] existing provider ${name} validated live — key handshake satisfied`)
      return id
    }
    console.warn(`[Onboarding] existing provider ${name} FAILED live validation: ${error || 'unavailable'}`)
  }
  return null
}

/** A provider on this computer that exists already. The user can go on with it or change it. */
async function findLocal(): Promise<ProviderDraft | null> {
  for (const { vendor: id, defaultModel } of await window.tavik.providers.list()) {
    const vendor = PIPELINE_VENDORS.find(each => each.local && each.id === id)
    if (vendor) return { ...draftFor(vendor), model: defaultModel }
  }
  return null
}

const REJECTED = 'KEY REJECTED BY'

function problemOf(draft: ProviderDraft): string | null {
  if (lacksKey(draft)) return 'API key is required'
  // If a vendor has no default model, the first one of its list is used.
  if (draft.vendor.defaultModel && !draft.model.trim()) return 'Default model is required'
  return addressProblem(draft)
}

/** Connects a provider and answers its id. If it doesn't answer, it is removed again, or changed back. */
async function connectProvider(draft: ProviderDraft): Promise<string> {
  const { providers } = window.tavik
  const { vendor } = draft
  const before = await providers.list()
  // Providers on this computer have no key, so this one wasn't found above. Without this, a second run would add it
  // again.
  const known = before.find(each => vendor.local && each.vendor === vendor.id)
  const { id } = known ?? (await addWhole(draft, before))
  const defaultModel = draft.model.trim() || known?.defaultModel
  if (known) await providers.update(id, { defaultModel, enabled: true })
  const fault = await faultOfProvider(id)
  if (!fault) {
    console.log(`[Onboarding] key validated live against ${vendor.label}`)
    return id
  }
  if (known) await providers.update(id, { defaultModel: known.defaultModel, enabled: known.enabled })
  else if (before.every(each => each.id !== id)) await discard(id)
  // The user can't open the settings here, but the same field is above.
  const error = fault.error.replace(' in Settings → Providers', ' above')
  const isKey = fault.reason === 'key'
  throw new Error(isKey ? `${REJECTED} ${vendor.label.toUpperCase()}: ${error}` : error)
}

/** Adds a provider. If its key can't be stored it is removed again, or every attempt would leave one behind. */
async function addWhole(draft: ProviderDraft, before: readonly ProviderConfig[]): Promise<ProviderConfig> {
  try {
    // The hidden field may still have a key for another vendor.
    return await storeProvider(draft.vendor.local ? { ...draft, apiKey: '' } : draft)
  } catch (error) {
    const present = await window.tavik.providers.list().catch(() => before)
    for (const { id } of present) if (before.every(each => each.id !== id)) await discard(id)
    throw error
  }
}

async function discard(id: string): Promise<void> {
  await window.tavik.providers
    .remove(id)
    .catch(error => console.warn(`[Onboarding] refused provider stays: ${messageOf(error)}`))
}
