import { useState } from 'react'
import { isFailure, RegButton, useAction, useRequest } from '../../../../../shared/index.ts'
import { ErrorLine } from '../../../controls/ErrorLine.tsx'
import { RegSelect } from '../../../controls/RegSelect.tsx'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import styles from './Connections.module.css'
import { TextField } from './CredentialInputs.tsx'

/** Through which service the chief searches the web, and its key. */
export function WebSearchCard() {
  const status = useRequest(() => window.tavik.webSearch.status())
  const { providers = [], selectedId } = status.value ?? {}
  const [pickedId, setPickedId] = useState<string>()
  const [key, setKey] = useState('')
  const picked = providers.find(({ id }) => id === (pickedId ?? selectedId)) ?? providers[0]
  const active = providers.find(({ id, hasKey }) => id === selectedId && hasKey)

  const pick = useAction(async (id: string) => {
    setPickedId(id)
    if (!providers.find(provider => provider.id === id)?.hasKey) return
    const answer = await window.tavik.webSearch.select(id)
    await status.again()
    return answer
  })
  const save = useAction(async () => {
    if (!picked) return
    const answer = await window.tavik.webSearch.setKey(picked.id, key.trim())
    if (!isFailure(answer)) setKey('')
    await status.again()
    return answer
  })
  const clear = useAction(async () => {
    if (!picked) return
    await window.tavik.webSearch.clearKey(picked.id)
    await status.again()
  })
  const choose = (id: string) => {
    setPickedId(id)
    return pick.run(id)
  }

  const readiness = active
    ? `✓ ${active.label} — Chief can search the web`
    : 'no provider configured — Chief cannot search'

  return (
    <section className={styles.card} data-state={active ? 'working' : 'untested'} aria-label="Web Search">
      <span className={styles.icon} aria-hidden="true">
        🔎
      </span>
      <h3 className="title">Web Search</h3>
      <div className={styles.actions}>
        <RegSelect
          regId="settings.websearch-provider"
          surface="settings"
          label="Search provider"
          className="field small"
          value={picked?.id ?? ''}
          onChange={event => choose(event.target.value)}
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
            onClick={clear.run}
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
              value={key}
              onChange={event => setKey(event.target.value)}
            />
            <WorkButton
              regId="settings.websearch-save"
              surface="settings"
              type="submit"
              className="button"
              disabled={!key.trim()}
              underWay={save.underWay}
              onClick={save.run}
            >
              {save.underWay ? 'Validating…' : 'Save'}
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
        <ErrorLine>{save.error ?? pick.error ?? clear.error}</ErrorLine>
      </div>
    </section>
  )
}
