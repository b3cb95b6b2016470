/*
 * Lets the user turn voice on, pick a character and hear it before going on. What is shown comes
 * from the user's choice in this step, then from the stored settings, then from a default.
 * Flipping the switch or picking a voice changes only local state; `save` writes both together and
 * then completes the step, while Skip leaves without writing.
 */
import { useState } from 'react'
import { RegButton, RegClickable, useAction, useRequest } from '../../../../shared/index.ts'
import { connectKnownProvider } from '../../voice/connectKnownProvider.ts'
import { useVoiceSample } from '../../voice/useVoiceSample.ts'
import { Group, Next, Step, StepChoices, Text } from '../Step.tsx'
import { Switch } from './Switch.tsx'
import styles from './steps.module.css'

/**
 * The ids are more than list keys: the selected one is played as the sample and stored as
 * `voiceCharacterId`. The fallback 'nova' has to stay among them, or no choice would be marked at
 * first.
 */
const VOICES = [
  { id: 'nova', label: 'Nova', description: 'Friendly, bright' },
  { id: 'alloy', label: 'Alloy', description: 'Warm, rounded' },
  { id: 'echo', label: 'Echo', description: 'Clear, neutral' },
  { id: 'fable', label: 'Fable', description: 'Expressive, animated' },
  { id: 'onyx', label: 'Onyx', description: 'Deep, authoritative' },
  { id: 'shimmer', label: 'Shimmer', description: 'Soft, gentle' },
] as const

const SURFACE = 'onboardingVoice'

/** Switches the chief's voice on or off, and lets the user hear it. Changes are saved at once. */
export function VoiceOnboarding({ onComplete, onSkip }: { onComplete(): void; onSkip(): void }) {
  const { value: stored } = useRequest(() => window.tavik.voice.getConfig())
  // Until this has a value, the sentence about pressing keys is left out of the text.
  const { value: keys } = useRequest(() => window.tavik.voice.talkKeys())
  // The user may choose something before the stored settings have arrived.
  const [chosen, setEnabled] = useState<boolean>()
  const [chosenVoice, setVoice] = useState<string>()
  // `??` lets a chosen `false` win: with `voiceEnabled` stored as true and the switch flipped off,
  // this is false, where `||` would turn it on again.
  const enabled = chosen ?? stored?.voiceEnabled ?? false
  // `||` also replaces an empty stored id. Stored '' gives 'nova', stored 'echo' gives 'echo', and
  // a later pick of 'onyx' beats both.
  const voice = chosenVoice ?? (stored?.voiceCharacterId || 'nova')
  const sample = useVoiceSample('Connect one later in Settings → Connections.')

  const flip = useAction(async () => {
    // The switch moves before the provider is connected and isn't moved back if that fails, so the
    // voice choices appear at once.
    setEnabled(!enabled)
    // Only turning voice on looks for a provider; turning it off has nothing to connect.
    return enabled ? undefined : connectKnownProvider()
  })
  const save = useAction(async () => {
    await window.tavik.voice.setConfig({ voiceMode: enabled ? 'ptt' : 'off', voiceCharacterId: voice })
    // Reached only when the settings were written. If `setConfig` rejects, the step stays open.
    onComplete()
  })

  return (
    <Step
      caption="Voice Layer"
      title="Chief Voice Setup"
      error={save.error ?? flip.error}
      actions={
        <>
          <RegButton regId={`${SURFACE}.skip`} surface={SURFACE} className="button bare" onClick={onSkip}>
            Skip
          </RegButton>
          <Next regId={`${SURFACE}.save`} surface={SURFACE} disabled={save.underWay} onClick={save.run}>
            {save.underWay ? 'Saving…' : enabled ? 'Enable & Continue' : 'Skip Voice'}
          </Next>
        </>
      }
    >
      <Text>
        Enable voice to speak with Chief and hear responses aloud. Hold the microphone button while you speak
        {keys && `, or press ${keys} once, speak and pause`}. Requires an OpenAI API key configured in
        Providers.
      </Text>
      <RegClickable
        regId={`${SURFACE}.toggle-enabled`}
        surface={SURFACE}
        label="Enable Voice"
        selected={enabled}
        className={styles.switchRow}
        onClick={flip.run}
      >
        <span className="title">Enable Voice</span>
        <Switch on={enabled} />
      </RegClickable>
      {enabled && (
        <Group caption="Voice Character">
          <StepChoices
            regId={`${SURFACE}.voice`}
            surface={SURFACE}
            choices={VOICES}
            columns={2}
            value={voice}
            onChange={setVoice}
          />
          <div className={`${styles.row} ${styles.test}`}>
            <RegButton
              regId={`${SURFACE}.test-voice`}
              surface={SURFACE}
              className="button"
              disabled={sample.isTesting}
              onClick={() => sample.play(voice)}
            >
              {sample.isTesting ? 'Generating…' : '▶ Test Voice'}
            </RegButton>
            <p className={styles.outcome} data-failed={sample.error ? true : undefined} role="status">
              {sample.error ? `Error: ${sample.error}` : sample.isPlaying && 'Playing…'}
            </p>
          </div>
        </Group>
      )}
    </Step>
  )
}
