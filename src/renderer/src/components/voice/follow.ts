import type { VoiceMode } from '../../../../contract/index.ts'
import { followReplies, hush } from './aloud.ts'
import { followConversation } from './handsFree.ts'
import { voiceMode } from './microphone.ts'
import { dropTalk, followHolds, followShortcut } from './pushToTalk.ts'
import { forgetUnsent } from './recordings.ts'
import { followWake } from './wakeWord.ts'

/** Ends a recording and a conversation; nothing that they still hold is sent, nor what had failed. */
function stopHearing(): void {
  dropTalk()
  forgetUnsent()
  window.tavik.conversation.doorClose()
}

export function closeMicrophone(): void {
  stopHearing()
  void window.tavik.wake.disarm()
}

function enter(mode: VoiceMode): void {
  voiceMode.set(mode)
  if (mode === 'off') dropTalk()
  // Whoever speaks first would otherwise wait until the detector is there.
  if (mode !== 'off') void import('./detector.ts').then(({ loadDetector }) => loadDetector())
}

/** Hears and speaks for Kaelo. Answers how to stop that. */
export function followVoice(): () => void {
  const { voice } = window.tavik
  const leave = () => voice.sessionState(false)
  const handleKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return
    hush()
    stopHearing()
  }
  voice.sessionState(true)
  voice.getConfig().then(
    config => enter(config.voiceMode),
    error => console.error('[Voice] The settings could not be read:', error),
  )
  voice.onModeChanged(change => enter(change.voiceMode))
  voice.onOrbPtt(followHolds())
  voice.onPttTrigger(followShortcut())
  followConversation()
  followWake()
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
