/*
 * Shows the checks of the start as they come in and calls onComplete once when the cascade is
 * over. The state that is read on mount and the checks pushed afterwards are merged into one list
 * by name. Three ways lead out: a clean end after a pause, a click or key, and an immediate exit
 * when the cascade is off, motion is reduced or the state can't be read. All of them pass through
 * the `completed` ref, so the first one wins.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import type { BootCheck } from '../../../../contract/index.ts'
import { BrandMark } from '../../../shared/index.ts'
import { playBootComplete } from '../../lib/sounds.ts'
import styles from './BootSequence.module.css'

/**
 * Time between a dismissal and onComplete. After a clean end the pause comes first, so onComplete
 * follows 500 + 500 = 1000 ms after the last check and the end are in.
 */
const FADE_MS = 500
const CLEAN_START_PAUSE_MS = 500

/** Shows the checks of the start. If all have succeeded it goes on by itself; else it waits for the user. */
export function BootSequence({ onComplete }: { onComplete(): void }) {
  const [checks, setChecks] = useState<readonly BootCheck[]>([])
  const [done, setDone] = useState(false)
  const [totalMs, setTotalMs] = useState(0)
  const [fading, setFading] = useState(false)
  const [shown, setShown] = useState(false)
  // A ref and not state, because it must hold at once: two clicks before the next render would
  // otherwise both set a timer.
  const completed = useRef(false)
  const element = useRef<HTMLDivElement>(null)

  const failures = checks.filter(check => !check.ok).length
  // Needs at least one check, so an end without checks neither plays the sound nor leaves by
  // itself. The user then has to dismiss it.
  const ended = shown && done && checks.length > 0

  const dismiss = useCallback(() => {
    if (completed.current) return
    completed.current = true
    console.log(`[Boot] cascade dismissed at +${Math.round(performance.now())}ms (page time)`)
    setFading(true)
    setTimeout(onComplete, FADE_MS)
  }, [onComplete])

  useEffect(() => {
    // Called for an end that is already in the state as well as for one that is pushed later.
    const end = (ms: number) => {
      setDone(true)
      setTotalMs(ms)
    }
    // Leaves without the fade, as nothing has been shown yet. If the user dismissed the cascade
    // before the state came, it does nothing and the fade's timer calls onComplete.
    const leaveAtOnce = () => {
      if (completed.current) return
      completed.current = true
      onComplete()
    }

    const still = matchMedia('(prefers-reduced-motion: reduce)').matches
    window.tavik.boot.getState().then(state => {
      if (!state.cascadeEnabled || still) {
        console.log(
          `[Boot] cascade SKIPPED (${state.cascadeEnabled ? 'prefers-reduced-motion' : 'setting off'})`,
        )
        return leaveAtOnce()
      }
      setShown(true)
      // Checks may be pushed before this answer arrives. Those in the state come first and pushed
      // ones are added only under new names: state [a, b] and pushed [b, c] give [a, b, c].
      setChecks(pushed => pushed.reduce(withCheck, state.checks))
      if (state.done) end(state.totalMs)
    }, leaveAtOnce)
    window.tavik.boot.onCheck(check => setChecks(present => withCheck(present, check)))
    window.tavik.boot.onDone(({ totalMs }) => end(totalMs))
  }, [onComplete])

  useEffect(() => {
    if (ended) playBootComplete()
  }, [ended])

  useEffect(() => {
    // If another check arrives as failed during the pause, `failures` changes, the clean-up stops
    // the timer and the cascade waits for the user.
    if (!ended || failures > 0) return
    const timer = setTimeout(dismiss, CLEAN_START_PAUSE_MS)
    return () => clearTimeout(timer)
  }, [ended, failures, dismiss])

  useEffect(() => {
    // With the focus on the cascade, Enter works without a click first.
    element.current?.focus()
    const skip = ({ key, target }: KeyboardEvent) => {
      // Escape counts wherever the focus is, Enter only on the cascade itself, so that Enter on
      // another element keeps its own meaning.
      if (key === 'Escape' || (key === 'Enter' && target === element.current)) dismiss()
    }
    document.addEventListener('keydown', skip)
    return () => document.removeEventListener('keydown', skip)
  }, [dismiss])

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a click anywhere skips, as Escape does
    // biome-ignore lint/a11y/useKeyWithClickEvents: the Escape key is listened for above
    <div
      ref={element}
      className={styles.cascade}
      tabIndex={-1}
      data-fading={fading || undefined}
      data-boot-cascade
      data-tvk-exempt="boot cascade skip; pre-cockpit transient affordance, not a workspace capability"
      onClick={dismiss}
    >
      {shown && (
        <div className={styles.content}>
          <div
            className={styles.brand}
            data-done={done || undefined}
            style={{ opacity: light(checks.length, done) }}
          >
            <BrandMark />
            <div className={styles.tagline}>Local agent workspace</div>
          </div>
          <div className={styles.lines} role="log">
            {checks.map(check => (
              <Line key={check.name} check={check} />
            ))}
            {done && (
              <div className={styles.summary} data-ok={failures === 0} data-boot-summary>
                {'> '}
                {failures === 0
                  ? `ALL CHECKS PASSED · BOOT ${totalMs}MS`
                  : `BOOT COMPLETED WITH ${failures} FAILED CHECK(S) IN ${totalMs}MS — CLICK TO CONTINUE`}
              </div>
            )}
          </div>
        </div>
      )}
      {shown && !done && <div className={styles.hint}>CLICK OR PRESS ESC TO SKIP</div>}
    </div>
  )
}

function Line({ check }: { check: BootCheck }) {
  return (
    <div className={styles.line} data-boot-line={check.name} data-boot-ok={check.ok}>
      {`> ${check.label}... `}
      <b>{check.ok ? 'OK' : 'FAIL'}</b> <small>{check.detail}</small>
    </div>
  )
}

/** Adds a check. If there is one with this name already, that one is kept. */
const withCheck = (checks: readonly BootCheck[], check: BootCheck) =>
  checks.some(shown => shown.name === check.name) ? checks : [...checks, check]

/** How bright the name is. It becomes brighter with each check, and is at its brightest after six and the end. */
const light = (checks: number, done: boolean) => 0.2 + Math.min(0.8, (checks / 6) * 0.6) + (done ? 0.2 : 0)
