/*
 * Holds the voice config, the wake status and the list of voices, with the actions that change
 * them. Change events, the answers of actions and a regained focus update the same request values
 * that the callers read.
 */
import { useCallback, useEffect } from 'react'
import type { VoiceConfig } from '../../../contract/index.ts'
import { useAction, useLatest, useRequest } from '../../shared/index.ts'

export type Voice = ReturnType<typeof useVoice>

/** How the user talks with the chief, as it is stored. */
export function useVoice() {
  const { voice, wake } = window.tavik
  const stored = useRequest(() => voice.getConfig())
  const armed = useRequest(() => wake.status())
  const config = stored.value
  const provider = config?.voiceProviderId
  // Without a provider an empty list stands in as a success. A change of provider or key id calls
  // for another list.
  const voices = useRequest(
    () => (provider ? voice.fetchVoices() : { success: true as const, voices: [] }),
    [provider, config?.voiceApiKeyId],
  )

  const latest = useLatest(config)
  const { replace } = stored
  useEffect(() => {
    // Reading through latest matters: a config captured by this listener would bring back outdated
    // fields along with the new mode.
    voice.onModeChanged(({ voiceMode }) => latest.current && replace({ ...latest.current, voiceMode }))
    wake.onArmedChanged(armed.replace)
  }, [voice, wake, latest, replace, armed.replace])

  // The main window may have changed settings without telling.
  const again = useCallback(() => void stored.again(), [stored.again])
  useEffect(() => {
    window.addEventListener('focus', again)
    return () => window.removeEventListener('focus', again)
  }, [again])

  const change = useAction(async (patch: Partial<VoiceConfig>) => replace(await voice.setConfig(patch)))
  const disarm = useAction(async () => {
    await wake.disarm()
    // Shows the end of listening at once, without waiting for onArmedChanged.
    armed.replace({ armed: false })
  })

  return { config, isArmed: armed.value?.armed ?? false, voices, change, disarm, again }
}
