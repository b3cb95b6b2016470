import type { ChiefMessage } from '../../../contract/index.ts'
import type { ChatMessage } from '../../models/index.ts'
import { asOutsideText } from '../../text/index.ts'
import { asData } from '../screening/index.ts'

/** Stored messages as the model reads them: what an action returned stands before the reply that was written from it. */
export function historyForModel(stored: readonly ChiefMessage[]): ChatMessage[] {
  const messages: ChatMessage[] = []
  for (const message of stored) {
    const isReport = message.event?.type === 'taskEnded'
    const replay = isReport ? taskReport(message.content) : resultLines(message).join('\n')
    const last = messages.at(-1)
    if (replay && last?.role === 'user') {
      messages[messages.length - 1] = { role: 'user', content: `${last.content}\n\n${replay}` }
    } else if (replay) {
      messages.push({ role: 'user', content: replay })
    }
    if (!isReport) messages.push({ role: message.role, content: asData(message.content) })
  }
  return messages
}

/** It says what a model has seen in another application, where anybody may have written. */
const taskReport = (content: string): string =>
  `[capability_result] computer_use_task ENDED — the task has reported:\n${asOutsideText(asData(content))}`

function resultLines({ role, actions = [] }: ChiefMessage): string[] {
  if (role !== 'assistant') return []
  return actions.map(({ id, status, readExcerpt }) => {
    const head = `[capability_result] ${asData(id)} ${status.toUpperCase()} — replayed from history: this ran in that turn`
    return readExcerpt
      ? `${head} and returned the following, which the reply after it was written from:\n${asData(readExcerpt)}`
      : `${head}, and the reply that follows was written from its outcome.`
  })
}
