import { useEffect } from 'react'
import type { VoiceConfig } from '../../../../../../contract/index.ts'
import { useAction, useRequest } from '../../../../../shared/index.ts'
import { useVoiceSample } from '../../../voice/useVoiceSample.ts'

/** The stored settings for the voice, the voices that can be chosen, and a sample of the chosen one. */
export function useVoiceSettings() {
  const stored = useRequest(() => window.tavik.voice.getConfig())
  const { value: config, again } = stored
  // The cockpit may have changed them.
  useEffect(() => {
    window.addEventListener('focus', again)
    return () => window.removeEventListener('focus', again)
  }, [again])
  const provider = config?.voiceProviderId
  const voices = useRequest(
    () => (provider ? window.tavik.voice.fetchVoices() : { success: true as const, voices: [] }),
    [provider],
  )
  const sample = useVoiceSample()
  const store = async (patch: Partial<VoiceConfig>) =>
    stored.replace(await window.tavik.voice.setConfig(patch))
  const change = useAction(store)
  return { config, voices, sample, store, change, error: change.error ?? stored.error }
}

export type VoiceSettings = ReturnType<typeof useVoiceSettings>
