import type { VoiceMode } from '../../../../contract/index.ts'
import { followReplies, hush } from './aloud.ts'
import { followConversation } from './handsFree.ts'
import { voiceMode } from './microphone.ts'
import { dropTalk, followHolds, followShortcut } from './pushToTalk.ts'
import { followWake } from './wakeWord.ts'

/** Ends recordings and conversations, and drops what they haven't sent yet. What couldn't be sent is kept. */
function stopHearing(): void {
  dropTalk()
  window.tavik.conversation.doorClose()
}

export function closeMicrophone(): void {
  stopHearing()
  void window.tavik.wake.disarm()
}

function enter(mode: VoiceMode): void {
  voiceMode.set(mode)
  if (mode === 'off') dropTalk()
  // Loads the detector now, so that the first words don't have to wait for it.
  if (mode !== 'off') void import('./detector.ts').then(({ loadDetector }) => loadDetector())
}

/** Follows the microphone and the replies for Kaelo. Answers a function that ends this. */
export function followVoice(): () => void {
  const { voice } = window.tavik
  const leave = () => voice.sessionState(false)
  const handleKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return
    hush()
    window.tavik.meeting.hush()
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
  followConversation(followWake())
  const unfollow = followReplies()
  window.addEventListener('pagehide', leave)
  // The window comes last, so that an open dialog gets the key first.
  window.addEventListener('keydown', handleKey)
  return () => {
    unfollow()
    dropTalk()
    window.removeEventListener('pagehide', leave)
    window.removeEventListener('keydown', handleKey)
    leave()
  }
}
