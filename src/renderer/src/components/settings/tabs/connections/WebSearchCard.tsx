/*
 * Shows whether web search works, and lets the user choose its service and enter or remove a key.
 * The service on display and the one in use can differ: picking one without a key only shows its
 * key field and leaves the other at work. Choosing, saving and removing go through one action,
 * which reads the status again afterwards, so they share a busy state and an error line.
 */
import { useState } from 'react'
import type { SearchProviderStatus } from '../../../../../../contract/index.ts'
import { ErrorLine, isFailure, RegButton, useAction, useRequest } from '../../../../../shared/index.ts'
import { RegSelect } from '../../../controls/RegSelect.tsx'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import styles from './Connections.module.css'
import { TextField } from './CredentialInputs.tsx'

/** Chooses the service with which the chief searches the web, and takes its key. */
export function WebSearchCard() {
  const status = useRequest(() => window.tavik.webSearch.status())
  // The defaults hold until the status has arrived, and if it fails.
  const { providers = [], selectedId } = status.value ?? {}
  // Undefined until the user picks something, so that the selected service shows at first.
  const [pickedId, setPickedId] = useState<string>()
  const [key, setKey] = useState('')
  // The user's pick comes first, then the selected service, then the first in the list. With
  // "brave" selected and "tavily" picked, the card shows "tavily". Without providers it is
  // undefined.
  const picked = providers.find(({ id }) => id === (pickedId ?? selectedId)) ?? providers[0]
  // Being selected isn't enough: without a key the search counts as not configured.
  const active = providers.find(({ id, hasKey }) => id === selectedId && hasKey)

  const change = useAction(async (request: () => Promise<unknown>) => {
    const answer = await request()
    // Read again even if the answer is a failure, as long as the request doesn't throw. The answer
    // is returned last, so that useAction can tell whether it failed.
    await status.again()
    return answer
  })
  const pick = (id: string) => {
    setPickedId(id)
    // The entered key belongs to the other service.
    setKey('')
    // A service without a key isn't selected yet, because that would take the place of one that
    // works.
    const isReady = providers.some(provider => provider.id === id && provider.hasKey)
    // Without a key the request comes to false and selects nothing, but the status is still read
    // again.
    return change.run(async () => isReady && window.tavik.webSearch.select(id))
  }
  const save = ({ id }: SearchProviderStatus) =>
    change.run(async () => {
      // The trimmed key is sent. A refused one stays in the field, where the user can correct it.
      const answer = await window.tavik.webSearch.setKey(id, key.trim())
      if (!isFailure(answer)) setKey('')
      return answer
    })

  // Speaks of the service in use, not of the one on display.
  const readiness = active
    ? `✓ ${active.label} — Chief can search the web`
    : 'no provider configured — Chief cannot search'

  // The dots stand in until there is a status or an error, so the card doesn't claim too early
  // that nothing is configured. Choosing and removing make the action busy as well; the save
  // button says "Validating…" only if a key has been entered.
  return (
    <section className={styles.card} data-state={active ? 'working' : 'untested'} aria-label="Web Search">
      <span aria-hidden="true">🔎</span>
      <h3 className="title">Web Search</h3>
      <div className={styles.actions}>
        <RegSelect
          regId="settings.websearch-provider"
          surface="settings"
          label="Search provider"
          className="field small"
          value={picked?.id ?? ''}
          onChange={event => pick(event.target.value)}
        >
          {providers.map(({ id, label, hasKey }) => (
            <option key={id} value={id}>
              {label}
              {hasKey && ' ✓'}
            </option>
          ))}
        </RegSelect>
        {picked?.hasKey && (
          <RegButton
            regId="settings.websearch-remove"
            surface="settings"
            className="button small destructive bare"
            onClick={() => change.run(() => window.tavik.webSearch.clearKey(picked.id))}
          >
            Remove key
          </RegButton>
        )}
      </div>
      <span className={`value ${styles.status}`}>
        <span className={styles.state}>{status.value || status.error ? readiness : '…'}</span>
      </span>
      <div className={styles.details}>
        {picked && !picked.hasKey && (
          <form className={styles.line} onSubmit={event => event.preventDefault()}>
            <TextField
              regId="settings.websearch-key"
              label={`${picked.label} API key`}
              placeholder={`${picked.label} API key`}
              type="password"
              aria-invalid={change.error !== null}
              value={key}
              onChange={event => setKey(event.target.value)}
            />
            <WorkButton
              regId="settings.websearch-save"
              surface="settings"
              type="submit"
              className="button"
              disabled={!key.trim()}
              underWay={change.underWay}
              onClick={() => save(picked)}
            >
              {change.underWay && key ? 'Validating…' : 'Save'}
            </WorkButton>
          </form>
        )}
        {picked && !picked.hasKey && (
          <p className="second">
            Get one at{' '}
            <a href={picked.keyUrl} target="_blank" rel="noreferrer">
              {picked.keyUrl.replace('https://', '')}
            </a>
          </p>
        )}
        <ErrorLine>{change.error}</ErrorLine>
      </div>
    </section>
  )
}
