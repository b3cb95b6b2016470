/*
 * Lists the open flags and lets the user resolve them one by one. A resolved flag leaves the list
 * at once, before the main process has answered, and the list is read again if that call fails.
 * The names come from the shared records, which can arrive later than the flags.
 */
import { type MouseEvent, useRef } from 'react'
import { ErrorLine, Icon, RegButton, useAction, useRequest } from '../../../../../shared/index.ts'
import { plainDay } from '../../../../lib/wording.ts'
import { useRecords } from '../../../records/useRecords.ts'
import styles from './AnomalyFlags.module.css'

/**
 * An entry of exactly 120 characters is shown whole. One of 121 loses its last character and gets
 * the ellipsis.
 */
const SHOWN_CHARS = 120

/** Doubts of agents about each other's notes, until the user has decided about them. */
export function AnomalyFlags() {
  const { agents } = useRecords()
  const section = useRef<HTMLElement>(null)
  const flags = useRequest(() => window.tavik.anomalyFlags.list('open'))
  const resolve = useAction(async (id: string) => {
    // The row goes before the call is made, so that its button can't be pressed again meanwhile.
    flags.replace((flags.value ?? []).filter(flag => flag.id !== id))
    try {
      await window.tavik.anomalyFlags.resolve(id)
    } catch (error) {
      // Brings the flag back if it is still open. The error is thrown on so that `resolve.error`
      // can show it.
      await flags.again()
      throw error
    }
  })

  const nameOf = (agentId: string) =>
    agents.value?.find(agent => agent.id === agentId)?.name ?? 'An agent that is gone'

  /**
   * Moves the focus to the next flag, or to the one before. Its buttons don't get it, since a key that is still held
   * would press them.
   */
  const passOn = ({ currentTarget }: MouseEvent) => {
    const flag = currentTarget.closest('li')
    // The section itself is the last resort, when this was the only flag.
    const heir = flag?.nextElementSibling ?? flag?.previousElementSibling ?? section.current
    if (heir instanceof HTMLElement) heir.focus()
  }

  return (
    <section ref={section} tabIndex={-1} aria-label="Anomaly flags">
      <h3 className="caption">ANOMALY FLAGS</h3>
      <ErrorLine>{resolve.error ?? flags.error}</ErrorLine>
      {flags.value?.length === 0 && <p className={`empty ${styles.none}`}>No open flags.</p>}
      <ul className="plain">
        {flags.value?.map(({ id, reason, targetAgentId, createdAt, flaggedEntry }) => (
          <li key={id} tabIndex={-1} className={styles.flag}>
            <p className={styles.reason} data-tvk-work-of={targetAgentId}>
              <Icon name="warning" size={16} /> {reason}
            </p>
            <p className="value">
              {agents.value && nameOf(targetAgentId)} · {plainDay(createdAt)}
            </p>
            <p className={styles.entry} data-tvk-work-of={targetAgentId}>
              {flaggedEntry.slice(0, SHOWN_CHARS)}
              {flaggedEntry.length > SHOWN_CHARS && '…'}
            </p>
            <RegButton
              regId={`settings.resolve.${id}`}
              surface="settings"
              className="button small"
              label={`Resolve: ${reason}`}
              onClick={event => {
                // Has to come before `run`, which takes the row out of the list: afterwards there
                // would be no neighbours to find. A call without a browser event leaves the focus
                // where it is.
                if (event.nativeEvent) passOn(event)
                return resolve.run(id)
              }}
            >
              RESOLVE
            </RegButton>
          </li>
        ))}
      </ul>
    </section>
  )
}
