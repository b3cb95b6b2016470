import { getControl, RegButton, StateGlyph } from '../../../shared/index.ts'
import { useRecords } from '../records/useRecords.ts'

/** Says in the title bar that no agent can work yet, until there is a provider. */
export function ProviderMissing() {
  const { providers } = useRecords()
  if (providers.value?.length !== 0) return null
  return (
    <RegButton
      regId="app.provider-missing"
      surface="app"
      className="button small bare"
      // The settings open with the list of providers.
      onClick={() => getControl('app.openSettings')?.invoke()}
    >
      <StateGlyph state="waiting" />
      Agents need a provider key
    </RegButton>
  )
}
