/*
 * Renders four labelled readouts from the chief's state, the session id and the current meter
 * levels. A reading that can't be shown becomes undefined or false, and the row turns that into a
 * dash, so the callers need no placeholder of their own.
 */
import type { ReactNode } from 'react'
import type { ChiefState } from '../../contract/index.ts'
import { chiefStateToOrbMode, MODE_INFO } from '../shared/orb/modes.ts'
import { useMeterSource } from './meterSource.ts'
import styles from './TelemetryZone.module.css'

/** What the chief does, in which conversation, and how what is heard sounds. */
export function TelemetryZone({ state, sessionId }: { state: ChiefState; sessionId: string | null }) {
  const { freqHz, gainDb } = useMeterSource().levels
  const { label, color = 'var(--cyan)' } = MODE_INFO[chiefStateToOrbMode(state)]
  return (
    <section className={styles.telemetry} aria-label="Telemetry">
      <dl>
        <Row name="STATE">
          <span style={{ color }}>{label}</span>
        </Row>
        <Row name="SESSION_ID">{sessionId?.slice(0, 8).toUpperCase()}</Row>
        <Row name="FREQ">{freqHz > 0 && `${(freqHz / 1000).toFixed(1)} kHz`}</Row>
        <Row name="GAIN">{Number.isFinite(gainDb) && `${gainDb.toFixed(1)} dB`}</Row>
      </dl>
    </section>
  )
}

/**
 * A falsy child becomes the dash: a frequency of 0 gives false, whereas 300 Hz gives "0.3 kHz".
 */
function Row({ name, children }: { name: string; children: ReactNode }) {
  return (
    <div className={styles.row}>
      <dt>{name}</dt>
      <dd>{children || '—'}</dd>
    </div>
  )
}
