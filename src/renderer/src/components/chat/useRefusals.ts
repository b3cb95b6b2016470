import { useEffect } from 'react'
import { REFUSALS } from '../../../../contract/voice.ts'
import { conversations } from './talk/conversations.ts'

const SENTENCES: Readonly<Record<string, string>> = REFUSALS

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
      const notice = reason && (SENTENCES[reason] ?? reason)
      if (notice) conversations.change(shown, last => ({ ...last, notice }))
    }
    window.tavik.conversation.onAnnounce(tell)
    void tell()
  }, [shown])
}
