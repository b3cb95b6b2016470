import { useEffect, useState } from 'react'
import type { ProviderConfig } from '../../../../../contract/index.ts'
import { messageOf, useAction, useLatest } from '../../../../shared/index.ts'
import {
  addProvider,
  addressProblem,
  draftFor,
  lacksKey,
  type ProviderDraft,
  testProvider,
} from '../../providers/draft.ts'
import { AddressField, KeyField, ModelField, VendorField } from '../../providers/fields.tsx'
import { PIPELINE_VENDORS, vendorChoice } from '../../providers/vendors.ts'
import { Next, Step, Text } from '../Step.tsx'
import styles from './steps.module.css'

/** Goes on with one provider that is proven to answer, be it there already or new. */
export function ProvidersStep({ onComplete }: { onComplete(): void }) {
  const [checked, setChecked] = useState(false)
  const [draft, setDraft] = useState<ProviderDraft>(() => draftFor(vendorChoice('anthropic')))
  const complete = useLatest(onComplete)

  useEffect(() => {
    let here = true
    findProven().then(
      proven => {
        if (!here) return
        if (proven) complete.current()
        else setChecked(true)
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

  const connect = useAction(async () => {
    const wrong = problemOf(draft)
    if (wrong) throw new Error(wrong)
    await connectProvider(draft)
    complete.current()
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

  const { vendor, model } = draft
  const incomplete = vendor.local ? !model.trim() : lacksKey(draft)
  const field = { surface: 'onboarding', draft, onChange: setDraft }
  return (
    <Step
      key="form"
      title="INTELLIGENCE PROVIDERS"
      error={connect.error}
      actions={
        <Next regId="onboarding.save" disabled={connect.underWay || incomplete} onClick={connect.run}>
          {connect.underWay ? 'CONNECTING...' : 'CONNECT PROVIDER →'}
        </Next>
      }
    >
      <Text>
        DuvevOV needs at least one AI provider to dispatch tasks. Connect your first API key to continue.
      </Text>
      <VendorField {...field} regId="onboarding.vendor" vendors={PIPELINE_VENDORS} />
      <AddressField {...field} regId="onboarding.base-address" />
      {!vendor.local && (
        <KeyField
          {...field}
          data-first-focus
          regId="onboarding.api-key"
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

/** Whether a provider with a key answers already. */
async function findProven(): Promise<boolean> {
  const { providers } = window.tavik
  for (const { id, name } of await providers.list()) {
    if (!(await providers.hasKey(id))) continue
    const { available, error } = await providers.test(id)
    if (available) {
      console.log(`[Onboarding] existing provider ${name} validated live — key handshake satisfied`)
      return true
    }
    console.warn(`[Onboarding] existing provider ${name} FAILED live validation: ${error || 'unavailable'}`)
  }
  return false
}

function problemOf(draft: ProviderDraft): string | null {
  if (lacksKey(draft)) return 'API key is required'
  if (!draft.model.trim()) return 'Default model is required'
  return addressProblem(draft)
}

/** Keeps the provider only if it answers. */
async function connectProvider(draft: ProviderDraft): Promise<void> {
  const { providers } = window.tavik
  const { vendor } = draft
  const before = await providers.list()
  const known = before.find(each => isSameLocal(each, draft))
  const { id } = known ?? (await addWhole(draft, before))
  const refusal = await testProvider(id)
  if (refusal === null) {
    console.log(`[Onboarding] key validated live against ${vendor.label}`)
    return
  }
  if (!known) await discard(id)
  // The settings can't be reached from here.
  const reason = refusal.replace(' in Settings → Providers', ' above')
  throw new Error(vendor.local ? reason : `KEY REJECTED BY ${vendor.label.toUpperCase()}: ${reason}`)
}

/** Without a key it isn't found as proven, and a second run would add its twin. */
const isSameLocal = (present: ProviderConfig, { vendor, model }: ProviderDraft) =>
  vendor.local && present.vendor === vendor.id && present.defaultModel === model.trim()

/** With its key or not at all: one whose key can't be stored would stay, and every attempt would leave another. */
async function addWhole(draft: ProviderDraft, before: readonly ProviderConfig[]): Promise<ProviderConfig> {
  try {
    // The key of another vendor may still stand in the field that a local one hides.
    return await addProvider(draft.vendor.local ? { ...draft, apiKey: '' } : draft)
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
