/*
 * Renders a switch that stores the earlier voice mode when turned on, and 'off' when turned off or
 * while no earlier mode is known.
 */
import { useRequest } from '../../../shared/index.ts'
import { EarlierSwitch } from '../controls/EarlierSwitch.tsx'

export function EarlierVoice() {
  const { voice } = window.tavik
  const mode = useRequest(() => voice.earlierMode())
  return (
    <EarlierSwitch
      name="Voice"
      regId="chief.voice"
      wasOn={mode}
      set={isOn => voice.setConfig({ voiceMode: (isOn && mode.value) || 'off' })}
    >
      With it, what you say to Kaelo is recorded and sent to OpenAI, which turns it into text.
    </EarlierSwitch>
  )
}
