/*
 * Shows the chief's state as a heading, a status line and a row of chips, with a button to hold
 * for talking. The state is first turned into an orb mode, which decides the label, the colour and
 * the lit chip. The status line goes by priority: a notice, then a hint on how to talk, then the
 * fact that the microphone is open. Talking itself is handled by the talk object passed in.
 */
import { type CSSProperties, useEffect, useState } from 'react'
import type { ChiefState, ChiefStateChange, VoiceMode } from '../../contract/index.ts'
import { ErrorLine, holdKey, Icon, RegButton, WAKE_PHRASE } from '../shared/index.ts'
import { chiefStateToOrbMode, MODE_INFO, type OrbMode } from '../shared/orb/modes.ts'
import type { Voice } from './settings/useVoice.ts'
import type { Talk } from './useTalk.ts'
import styles from './VoiceStrip.module.css'

interface VoiceStripProps {
  presence: ChiefStateChange
  voice: Voice
  talk: Talk
}

/**
 * A chip is lit when its mode equals the current one, so a mode without an entry here lights none.
 */
const VOICE_CHIPS: readonly { readonly mode: OrbMode; readonly label: string }[] = [
  { mode: 'idle', label: 'IDLE' },
  { mode: 'thinking', label: 'THINKING' },
  { mode: 'speaking', label: 'SPEAKING' },
  { mode: 'ptt', label: 'PTT · HOT' },
]

const HINTS: Readonly<Record<VoiceMode, string>> = {
  off: 'Voice is off — turn on Push-to-Talk or Conversational in Settings.',
  ptt: 'Hold PTT to speak. No wake phrase, no background listening.',
  conversational: 'Conversational · click the orb to begin, or arm a wake word from the chat bar.',
}

/** Says what the chief is doing and how to talk to it. The user can hold this, too, to talk. */
export function VoiceStrip({ presence, voice, talk }: VoiceStripProps) {
  const mode = chiefStateToOrbMode(presence.state)
  const { label, color = 'var(--cyan)' } = MODE_INFO[mode]
  return (
    <section className={styles.strip} aria-label="Voice" style={{ '--mode': color } as CSSProperties}>
      <h1 className={`caption ${styles.state}`}>{`// ${label}`}</h1>
      <Status presence={presence} voice={voice} />
      <div className={styles.chips}>
        {VOICE_CHIPS.map(chip => (
          <span key={chip.mode} className="caption" data-lit={chip.mode === mode || undefined}>
            {chip.label}
          </span>
        ))}
      </div>
      <RegButton
        regId="cockpit.hold-to-talk"
        surface="cockpit"
        title="Push-to-talk — mic open only while held, same consent model as holding the orb."
        className={`button ${styles.hold}`}
        data-held={talk.isHeld || undefined}
        data-open={(mode === 'ptt' && presence.isHearing) || undefined}
        onPointerDown={event => {
          // Button 0 is the main one, so a right or middle click doesn't begin to talk.
          if (event.button !== 0) return
          event.preventDefault()
          // Unlike on the orb, a click has no meaning of its own here, so no quick-click time or
          // callback is passed.
          talk.begin()
        }}
        onPointerUp={talk.end}
        onPointerLeave={talk.end}
        onPointerCancel={talk.end}
        onKeyDown={event => holdKey(event, talk.begin, talk.end)}
      >
        <span className={styles.dot} />
        HOLD TO TALK
      </RegButton>
    </section>
  )
}

/** How to talk now, or why the user wasn't heard. If the microphone is open without being held, that is said. */
function Status({ presence: { state, isHearing }, voice }: Omit<VoiceStripProps, 'talk'>) {
  const notice = useNotice()
  if (notice) return <ErrorLine>{notice}</ErrorLine>
  // In the state 'listening' the hint stays although the microphone is open, so the warning is
  // kept for the other states.
  if (!isHearing || state === 'listening') return <p className={styles.status}>{hint(voice)}</p>
  return (
    <p className={`${styles.status} ${styles.open}`}>
      <Icon name="microphone" size={16} />
      {OPEN[state] ?? 'Microphone open'}
    </p>
  )
}

/**
 * States without an entry fall back to the plain 'Microphone open'.
 */
const OPEN: Partial<Readonly<Record<ChiefState, string>>> = {
  engaged: 'Microphone open, your turn',
  meeting: 'Microphone open, all recorded',
}

/**
 * An armed wake word comes before the hint of the voice mode. Until the config is read the hint is
 * empty, rather than wrong.
 */
function hint({ config, isArmed }: Voice): string {
  if (isArmed) return `Listening for wake word · "${WAKE_PHRASE}"`
  return config ? HINTS[config.voiceMode] : ''
}

/** Why the user wasn't heard, or can't hear the reply. */
function useNotice(): string | null {
  const [notice, setNotice] = useState<string | null>(null)
  // What onNotice returns is handed to React as the effect's cleanup.
  useEffect(() => window.tavik.overlay.onNotice(setNotice), [])
  return notice
}
