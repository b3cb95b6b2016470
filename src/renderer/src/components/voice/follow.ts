import type { VoiceMode } from '../../../../contract/index.ts'
import { createValue } from '../../lib/value.ts'
import { followReplies, hush } from './aloud.ts'
import { beginTalk, dropTalk, endTalk, followShortcut } from './pushToTalk.ts'

export const voiceMode = createValue<VoiceMode>('off')

/** Hears and speaks for Kaelo. Answers how to stop that. */
export function followVoice(): () => void {
  const { voice } = window.tavik
  const leave = () => voice.sessionState(false)
  const handleKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return
    hush()
    dropTalk()
  }
  voice.sessionState(true)
  voice.getConfig().then(
    config => voiceMode.set(config.voiceMode),
    error => console.error('[Voice] The settings could not be read:', error),
  )
  voice.onModeChanged(change => voiceMode.set(change.voiceMode))
  voice.onOrbPtt(isPressed => (isPressed ? void beginTalk() : endTalk()))
  voice.onPttTrigger(followShortcut())
  const unfollow = followReplies()
  window.addEventListener('pagehide', leave)
  // On the window, so that a layer on the page takes the key first.
  window.addEventListener('keydown', handleKey)
  return () => {
    unfollow()
    dropTalk()
    window.removeEventListener('pagehide', leave)
    window.removeEventListener('keydown', handleKey)
    leave()
  }
}
