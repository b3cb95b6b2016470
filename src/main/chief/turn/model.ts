import { answerWithFailover, type ChatMessage } from '../../models/index.ts'
import { sendOverlayEvent } from '../../voice/index.ts'
import { shownSoFar } from '../screening/index.ts'

const MAX_TOKENS = 1200

interface Listener {
  /** Receives the next piece that may be shown. */
  readonly onText?: (text: string) => void
  /** What came so far broke off, and another provider answers from the start. */
  readonly onNewAnswer?: () => void
  readonly signal?: AbortSignal
}

/** Asks the model for one reply, and answers it whole. */
export async function callChiefModel(
  systemPrompt: string,
  messages: readonly ChatMessage[],
  { onText, onNewAnswer, signal }: Listener = {},
): Promise<string> {
  let reply = ''
  let shown = 0

  function show(isComplete = false): void {
    const text = shownSoFar(reply, isComplete)
    if (text.length <= shown) return
    onText?.(text.slice(shown))
    shown = text.length
  }

  const answer = await answerWithFailover(
    'tools',
    { messages, systemPrompt, maxTokens: MAX_TOKENS },
    {
      caller: 'chief',
      signal,
      onText(text) {
        sendOverlayEvent('chief:pulse', { rate: 0.7 })
        reply = (reply + text).trimStart()
        show()
      },
      onNewAnswer() {
        reply = ''
        shown = 0
        onNewAnswer?.()
      },
    },
  )
  show(true)
  return answer.trim()
}
