/*
 * Has a model reword the request in the bar, for the agent and provider that the helpers of
 * sending pick. The answer comes late, so the request as it was at the start is then compared with
 * what is being handed over and with what the bar shows now. The new text is only put in if
 * neither has overtaken it.
 */
import type { RefObject } from 'react'
import type { EnhanceRequest } from '../../../../../../contract/index.ts'
import { DEFAULT_WS_ID } from '../../../../../../contract/workspace.ts'
import { useAction } from '../../../../../shared/index.ts'
import { typeOver } from '../../../../lib/typeOver.ts'
import { bar, type Order, type OutputType, shownIn } from './order.ts'
import {
  agentForRequest,
  agentsOf,
  NOTHING_WRITTEN,
  ofDeleted,
  providerFor,
  usableProviders,
} from './send.ts'
import { sending } from './sending.ts'
import { othersForText } from './services.ts'

const OUTPUTS: Readonly<Record<OutputType, EnhanceRequest['outputType']>> = {
  text: 'Text',
  image: 'Image',
  audio: 'Audio',
  video: 'Video',
}

/** Has a model write a more detailed request, suited to the model that will read it. */
export function useWand(order: Order, field: RefObject<HTMLElement | null>, onText: (text: string) => void) {
  return useAction(async () => {
    const { text: content, outputType } = order
    if (!content.trim()) return NOTHING_WRITTEN
    const deleted = await ofDeleted(order)
    if (deleted) return deleted
    const agents = await window.tavik.agents.list(DEFAULT_WS_ID)
    const { projectId } = await window.tavik.context.get()
    const agent = agentForRequest(order, agents, await agentsOf(projectId))
    // For media no providers are passed, so `provider` is undefined: the target provider is then
    // empty, and the target model is the chosen one or empty.
    const provider = providerFor(order, agent, outputType === 'text' ? await usableProviders() : [])
    const answer = await window.tavik.ai.optimizePrompt({
      content,
      targetProvider: provider?.vendor ?? '',
      targetModel: order.model || provider?.defaultModel || '',
      outputType: OUTPUTS[outputType],
      agentId: agent?.id,
      otherIds: await othersForText(order, agents),
      providerId: order.providerId,
      model: order.model,
    })
    if (!answer.success) return answer
    if (answer.provider === 'none' || !answer.optimized) {
      return {
        ok: false,
        error: 'No model answered, so your request is as it was. Look at Settings → Providers.',
      }
    }
    // A new wording of what is on its way would stand there as if it hadn't been sent.
    if (sending.get().texts.includes(content)) return
    // Compares with the shown text, not with `own`, since the request may be the chief's. `bar` is
    // read afresh because `order` dates from before the waiting.
    if (shownIn(bar.get()).text !== content) {
      return { ok: false, error: 'You went on writing, so your request is as you left it.' }
    }
    // `onText` is the fallback for when `typeOver` reports no success.
    if (!typeOver(field.current, answer.optimized)) onText(answer.optimized)
  })
}
