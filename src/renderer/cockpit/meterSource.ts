/*
 * Merges the level reports of the microphone and of the reply into the one source that is shown.
 * The hook subscribes to both and passes their reports to a pure reducer, which decides between
 * them. Every component that calls the hook has its own subscriptions, timer and state.
 */
import { useEffect, useReducer } from 'react'
import type { LevelEvent } from '../../contract/index.ts'
import { SILENT } from '../shared/meter.ts'

/** A source that hasn't reported for so long counts as silent. */
const STALE_AFTER_MS = 400

export interface MeterSource {
  readonly active: 'idle' | 'mic' | 'tts'
  readonly levels: LevelEvent
}

export type MeterEvent =
  { readonly kind: 'mic' | 'tts'; readonly levels: LevelEvent } | { readonly kind: 'timeout' }

export const IDLE_METER_SOURCE: MeterSource = { active: 'idle', levels: SILENT }

/** Chooses whose levels are shown: those of the microphone come before those of the reply. */
export function reduceMeterSource(source: MeterSource, event: MeterEvent): MeterSource {
  if (event.kind === 'timeout') return IDLE_METER_SOURCE
  const { kind, levels } = event
  // An end counts only from the source on show: a silent microphone must not blank a reply in
  // progress.
  if (!levels.active) return source.active === kind ? IDLE_METER_SOURCE : source
  return kind === 'tts' && source.active === 'mic' ? source : { active: kind, levels }
}

export function useMeterSource(): MeterSource {
  const [source, tell] = useReducer(reduceMeterSource, IDLE_METER_SOURCE)
  useEffect(() => {
    const { overlay } = window.tavik
    let silence: ReturnType<typeof setTimeout> | undefined
    const follow = (kind: 'mic' | 'tts') => (levels: LevelEvent) => {
      clearTimeout(silence)
      // A report of either kind restarts this one timer, so idle follows after 400 ms without any.
      silence = setTimeout(tell, STALE_AFTER_MS, { kind: 'timeout' })
      tell({ kind, levels })
    }
    const leave = [overlay.onMicLevels(follow('mic')), overlay.onTtsLevels(follow('tts'))]
    return () => {
      clearTimeout(silence)
      for (const unsubscribe of leave) unsubscribe()
    }
  }, [])
  return source
}
