import { useEffect } from 'react'
import { conversations } from './talk/conversations.ts'

const REASONS: Readonly<Record<string, string>> = {
  'voice-mode-off': 'Voice is off, so Kaelo can’t hear you. Switch it on in Settings → Sound.',
  'voice-mode-ptt':
    'Hold the orb while you speak to Kaelo. For a conversation without holding it, choose “Conversational” in Settings → Sound.',
  'no-page': 'Kaelo can hear you now. Hold the orb again while you speak.',
}

/**
 * Says in the conversation that is shown why a press on the orb has opened this window. That can have been before there was
 * a window.
 */
export function useRefusals(shown: string | null): void {
  useEffect(() => {
    if (!shown) return
    const tell = async (announced?: { reason: string }) => {
      const refusal = await window.tavik.conversation.refusal()
      const reason = announced?.reason ?? refusal
      const notice = reason && (REASONS[reason] ?? reason)
      if (notice) conversations.change(shown, last => ({ ...last, notice }))
    }
    window.tavik.conversation.onAnnounce(tell)
    void tell()
  }, [shown])
}
