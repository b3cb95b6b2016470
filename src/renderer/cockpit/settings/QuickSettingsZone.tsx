/*
 * Lays out the quick settings from two bundles: the voice config with its actions, and the orb's
 * prefs. The controls show the values passed in and send back a patch with only the changed field;
 * no copy is kept here. Which sections appear depends on the config: the voices need a provider
 * and a mode other than off, and the wake section needs the conversational mode.
 */
import type { ReactNode } from 'react'
import type { VoiceMode } from '../../../contract/index.ts'
import { ErrorLine, RegButton, RegSlider, RegToggle } from '../../shared/index.ts'
import { AccentSwatches } from '../../shared/orb/AccentSwatches.tsx'
import { AFTER_ACCENT, BEFORE_ACCENT, type Range } from '../../shared/orb/look.ts'
import type { useOrbPrefs } from '../../shared/orb/useOrbPrefs.ts'
import styles from './QuickSettingsZone.module.css'
import type { Voice } from './useVoice.ts'

interface QuickSettingsProps {
  voice: Voice
  look: ReturnType<typeof useOrbPrefs>
}

/**
 * The mode buttons are made from these entries, so their order here is their order on screen.
 */
const VOICE_MODE_LABEL: Readonly<Record<VoiceMode, string>> = {
  off: 'Off',
  ptt: 'Push-to-Talk',
  conversational: 'Conversational',
}

/** The settings that users change while they talk. Each change counts at once, in all windows. */
export function QuickSettingsZone({ voice, look }: QuickSettingsProps) {
  const { config, change, disarm, isArmed } = voice
  // This is also false while the config is unread, so the barge-in switch and the wake section
  // wait until the mode is known.
  const isConversational = config?.voiceMode === 'conversational'
  // The stop button below is marked with aria-disabled, which doesn't block clicks, so its handler
  // checks isArmed itself.
  return (
    <>
      <Section label="VOICE MODE">
        <div className={styles.modes}>
          {Object.entries(VOICE_MODE_LABEL).map(([mode, label]) => (
            <RegButton
              key={mode}
              regId={`cockpit.voice-mode.${mode}`}
              surface="cockpit"
              className={styles.mode}
              aria-pressed={config?.voiceMode === mode}
              onClick={() => chooseMode(voice, mode as VoiceMode)}
            >
              {label}
            </RegButton>
          ))}
        </div>
        {config && isConversational && (
          <Switch
            regId="cockpit.barge-in"
            label="Voice interruption (barge-in)"
            isOn={config.bargeInEnabled}
            onFlip={bargeInEnabled => change.run({ bargeInEnabled })}
          />
        )}
        <ErrorLine>{change.error}</ErrorLine>
      </Section>
      {config && config.voiceMode !== 'off' && config.voiceProviderId && <Voices {...voice} />}
      {isConversational && (
        <Section label="WAKE">
          <div className={styles.row}>
            <span className={`caption ${styles.wake}`} data-armed={isArmed || undefined}>
              {isArmed ? '● LISTENING' : '○ NOT ARMED'}
            </span>
            <RegButton
              regId="cockpit.wake-disarm"
              surface="cockpit"
              title="Stop this session's wake-phrase listening. Arming stays click-only elsewhere — there is no arm control here."
              className="button small"
              aria-disabled={!isArmed}
              onClick={() => (isArmed ? disarm.run() : undefined)}
            >
              STOP LISTENING
            </RegButton>
          </div>
          <ErrorLine>{disarm.error}</ErrorLine>
        </Section>
      )}
      <Section label="COCKPIT">
        <Switch
          regId="cockpit.hides-orb"
          label="Hide floating orb while open"
          isOn={look.prefs?.cockpitHidesOrb ?? true}
          onFlip={cockpitHidesOrb => look.change({ cockpitHidesOrb })}
        />
        <p className="second">Takes effect the next time the cockpit opens.</p>
      </Section>
      <Presence {...look} />
    </>
  )
}

/**
 * Does nothing before the config is read, or if the mode is already the chosen one. A list of
 * voices that failed to load is requested again after the change, since a new mode alone is not
 * among the things on which that request depends.
 */
async function chooseMode({ config, change, voices }: Voice, voiceMode: VoiceMode) {
  if (!config || config.voiceMode === voiceMode) return
  const answer = await change.run({ voiceMode })
  // The voices object is from the render in which the user clicked, so this error dates from
  // before the change. The new request isn't awaited and doesn't hold up the answer.
  if (voices.error) void voices.again()
  return answer
}

function Voices({ config, voices, change }: Voice) {
  // The list is empty until a fetch has brought one. The message about no voices therefore also
  // checks underWay, or it would show during the first fetch.
  const list = voices.value?.voices ?? []
  return (
    <Section label="VOICE">
      {voices.underWay && <p className="empty">Fetching voices…</p>}
      {!voices.underWay && list.length === 0 && (
        <p className="empty">No voices — check Settings → Connections.</p>
      )}
      <ErrorLine>{voices.error}</ErrorLine>
      <div className={styles.voices}>
        {list.map(({ voice_id: id, name }) => (
          <RegButton
            key={id}
            regId={`cockpit.voice-pick.${id}`}
            surface="cockpit"
            className={`cut ${styles.voice}`}
            aria-pressed={id === config?.voiceCharacterId}
            onClick={() => change.run({ voiceCharacterId: id })}
          >
            {name}
          </RegButton>
        ))}
      </div>
    </Section>
  )
}

/**
 * Keeps the ids of the sliders apart from the names of the fields: sizeScale gives
 * cockpit.presence-size. As a Record over the fields of Range, it fails to compile if a field is
 * added there without an id here.
 */
const SLIDER_IDS: Readonly<Record<Range['field'], string>> = {
  unfocusedOpacity: 'opacity',
  sizeScale: 'size',
  animationIntensity: 'animation',
  glowIntensity: 'glow',
  particleDensity: 'particles',
  ringSpeed: 'ring-speed',
}

/** How the orb looks, here and on the desktop. */
function Presence({ prefs, error, change }: ReturnType<typeof useOrbPrefs>) {
  // The slider works in percent while the prefs hold fractions. A stored 0.85 shows as 85%, and
  // moving the slider to 90 sends 0.9.
  const slider = ({ label, field, least, most, step }: Range) => {
    // Rounding removes floating-point remainders: 0.29 * 100 is slightly less than 29, and shows
    // as 29. The result is compared with undefined below, so that a slider at 0% is still drawn.
    const percent = prefs && Math.round(prefs[field] * 100)
    return (
      percent !== undefined && (
        <div key={field} className={styles.slider}>
          <span className="caption">{label}</span>
          <span className="value">{percent}%</span>
          <RegSlider
            regId={`cockpit.presence-${SLIDER_IDS[field]}`}
            surface="cockpit"
            label={label}
            min={least}
            max={most}
            step={step}
            value={percent}
            onChange={next => change({ [field]: next / 100 })}
          />
        </div>
      )
    )
  }
  // The error line stands outside the check for prefs, so that an error can show even when there
  // are no prefs to display.
  return (
    <Section label="VISUAL PRESENCE">
      {prefs && (
        <>
          <Switch
            regId="cockpit.presence-pin"
            label="Keep visible when unfocused"
            isOn={prefs.pinned}
            onFlip={pinned => change({ pinned })}
          />
          {BEFORE_ACCENT.map(slider)}
          <div className={styles.row}>
            <span>Accent</span>
            <AccentSwatches
              regId="cockpit.presence-accent"
              surface="cockpit"
              chosen={prefs.accentColor}
              onChoose={accentColor => change({ accentColor })}
            />
          </div>
          {AFTER_ACCENT.map(slider)}
        </>
      )}
      <ErrorLine>{error}</ErrorLine>
    </Section>
  )
}

function Section({ label, children }: { label: string; children: ReactNode }) {
  return (
    <section className={styles.section}>
      <h2 className="caption">{label}</h2>
      {children}
    </section>
  )
}

interface SwitchProps {
  regId: string
  label: string
  isOn: boolean
  /**
   * Receives the new state, not the old one. The result is ignored, so a handler may return the
   * promise of a change.
   */
  onFlip(isOn: boolean): unknown
}

/**
 * The regId also serves as the element's id, which ties the label to the toggle, so it must be
 * unique on the page. What is checked follows isOn: a flip only reports the wish, and the caller
 * must pass the new value back.
 */
function Switch({ regId, label, isOn, onFlip }: SwitchProps) {
  return (
    <label className={styles.row} htmlFor={regId}>
      {label}
      <RegToggle
        id={regId}
        regId={regId}
        surface="cockpit"
        label={label}
        className="toggle"
        checked={isOn}
        onChange={event => onFlip(event.target.checked)}
      />
    </label>
  )
}
