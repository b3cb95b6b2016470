import { type DragEvent, type KeyboardEvent, useState } from 'react'
import type { ProviderConfig } from '../../../../../../contract/index.ts'
import { Icon } from '../../../../../shared/icons.tsx'
import { RegButton, useAction, useRequest } from '../../../../../shared/index.ts'
import { ErrorLine } from '../../../controls/ErrorLine.tsx'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import { useRecords } from '../../../records/useRecords.ts'
import { NewKey } from './NewKey.tsx'
import styles from './Providers.module.css'
import type { ProviderTestState } from './useTests.ts'

const TEST_TEXTS = { idle: 'TEST', testing: 'TESTING', ok: 'ONLINE', fail: 'FAULT' }

interface ProviderRowProps {
  provider: ProviderConfig
  /** Its place in the order, from 1. */
  position: number
  count: number
  test: ProviderTestState
  onTest(): Promise<unknown>
  onMove(by: -1 | 1): unknown
  dragged: boolean
  /** A dragged row would take the place of this one. */
  target: boolean
  onDragStart(): void
  onDragEnd(): void
  onDragOver(event: DragEvent): void
  onDrop(event: DragEvent): void
}

export function ProviderRow({
  provider,
  position,
  count,
  test,
  onTest,
  onMove,
  dragged,
  target,
  ...drag
}: ProviderRowProps) {
  const { id, name, type, vendor, baseUrl } = provider
  const { providers } = useRecords()
  const hasKey = useRequest(() => window.tavik.providers.hasKey(id), [id])
  const [entering, setEntering] = useState(false)
  const remove = useAction(async () => {
    await window.tavik.providers.remove(id)
    await providers.again()
  })

  const cloud = type === 'cloud'
  const lacksKey = cloud && hasKey.value === false
  const isCustom = vendor === 'custom'
  const problem = lacksKey ? 'API KEY MISSING — re-enter your key to use this provider' : test.error
  // A vendor that is down needs no other key.
  const asksForEntry = problem !== null && (isCustom || /\bkey\b/i.test(problem))

  const moveByKey = (event: KeyboardEvent) => {
    const by = { ArrowUp: -1, ArrowDown: 1 }[event.key] as -1 | 1 | undefined
    if (!by) return
    event.preventDefault()
    onMove(by)
  }

  return (
    <li
      className={styles.row}
      draggable={!entering}
      data-dragged={dragged || undefined}
      data-target={target || undefined}
      data-lacks-key={lacksKey || undefined}
      {...drag}
    >
      <span className="value">#{position}</span>
      <RegButton
        regId={`settings.move.${id}`}
        surface="settings"
        label={`Move ${name}, number ${position} of ${count}: arrow up or down`}
        className={styles.handle}
        onKeyDown={moveByKey}
      >
        <Icon name="grip" size={16} />
      </RegButton>
      <div className={styles.text}>
        <div className={styles.name}>
          <span className="title">{name}</span>
          <span className={`badge ${cloud ? styles.cloud : styles.local}`}>{type}</span>
        </div>
        <span className={`value ${styles.vendor}`} title={baseUrl ?? undefined}>
          {baseUrl && (isCustom || !cloud) ? `${vendor} · ${baseUrl}` : vendor}
        </span>
      </div>
      <div className={styles.actions}>
        {(cloud || isCustom) && (
          <WorkButton
            regId={`settings.change-key.${id}`}
            surface="settings"
            label={isCustom ? `Edit the address and key of ${name}` : `Enter the key of ${name}`}
            className={`button small ${asksForEntry ? '' : 'bare'}`}
            underWay={entering}
            onClick={() => setEntering(true)}
          >
            {isCustom ? 'Edit' : asksForEntry ? 'Enter key' : 'Key'}
          </WorkButton>
        )}
        <RegButton
          regId={`settings.on-test.${id}`}
          surface="settings"
          className="button small"
          data-state={test.state}
          onClick={onTest}
        >
          {TEST_TEXTS[test.state]}
        </RegButton>
        <RegButton
          regId={`settings.remove-4.${id}`}
          surface="settings"
          className="button small destructive bare"
          onClick={remove.run}
        >
          REMOVE
        </RegButton>
      </div>

      {problem && (
        <div className={styles.problem}>
          <ErrorLine>{problem}</ErrorLine>
        </div>
      )}
      {entering && (
        <NewKey
          provider={provider}
          hasKey={!lacksKey}
          onClose={() => setEntering(false)}
          onStored={() => {
            setEntering(false)
            void hasKey.again()
            void providers.again()
            void onTest()
          }}
        />
      )}
      {remove.error && (
        <div className={styles.problem}>
          <ErrorLine>{remove.error}</ErrorLine>
        </div>
      )}
    </li>
  )
}
