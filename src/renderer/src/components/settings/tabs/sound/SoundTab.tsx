/*
 * Sets the master volume, plays each sound for a trial, and holds the rows for the wand and the
 * voice. The volume itself lives in the sound library; the state here is a copy that makes the
 * slider and the percentage redraw. Letting go of the slider plays a click, so the user hears the
 * new volume.
 */
import { useState } from 'react'
import { RegButton, RegSlider } from '../../../../../shared/index.ts'
import {
  getMasterVolume,
  playAgentActivation,
  playAuthSuccess,
  playBootComplete,
  playClick,
  playDestructiveWarning,
  setMasterVolume,
} from '../../../../lib/sounds.ts'
import { wandShown } from '../../../../lib/wand.ts'
import { Section } from '../parts.tsx'
import { SwitchRow } from '../SwitchRow.tsx'
import styles from './Sound.module.css'
import { VoiceLayer } from './VoiceLayer.tsx'

/**
 * Each key is the button's text and also the end of its id, as in `settings.fn.BOOT COMPLETE`, so
 * a new wording changes the id, too. The buttons stand in this order.
 */
const SOUNDS = {
  'INTERACTION CLICK': playClick,
  'BOOT COMPLETE': playBootComplete,
  'AGENT ACTIVATION': playAgentActivation,
  'DESTRUCTIVE WARNING': playDestructiveWarning,
  'AUTH SUCCESS': playAuthSuccess,
}

/** Settings for the window's sounds and for Kaelo's voice. */
export function SoundTab() {
  // Passed without being called, so React reads the volume only for the first render. The state is
  // a fraction from 0 to 1; rounding hides the noise of the multiplication, as 0.29 * 100 is
  // slightly less than 29.
  const [volume, setVolume] = useState(getMasterVolume)
  const hasWand = wandShown.useValue()

  const changeVolume = (wanted: number) => {
    setMasterVolume(wanted)
    // Reads the volume back instead of keeping `wanted`, so the slider shows what the library
    // reports. It has to come after the setting, or it would return the old volume.
    setVolume(getMasterVolume())
  }

  return (
    <>
      <Section caption="ACOUSTIC ARCHITECTURE">
        <div className={styles.volume}>
          <span className="title">Master Volume</span>
          <span className="value">{Math.round(volume * 100)}%</span>
          <RegSlider
            regId="settings.volume"
            surface="settings"
            label="Master Volume"
            min={0}
            max={1}
            step={0.01}
            value={volume}
            onChange={changeVolume}
            onMouseUp={playClick}
          />
          <span className="caption">SILENT</span>
          <span className="caption">FULL</span>
        </div>
      </Section>
      <Section caption="PREVIEW SOUNDS">
        <div className={styles.choices}>
          {Object.entries(SOUNDS).map(([label, play]) => (
            <RegButton
              key={label}
              regId={`settings.fn.${label}`}
              surface="settings"
              className="button small"
              onClick={play}
            >
              ▶ {label}
            </RegButton>
          ))}
        </div>
      </Section>
      <SwitchRow regId="settings.wand-enabled" title="✦ Prompt Wand" isOn={hasWand} store={wandShown.set}>
        Show the Magic Wand button in the dispatch bar to AI-optimize prompts before sending.
      </SwitchRow>
      <VoiceLayer />
    </>
  )
}
