/*
 * Answers the two messages with which a text is improved: one field of an agent's profile, or a
 * whole prompt.
 */
import { handle, handleSuccess } from '../../frame/messages/index.ts'
import { enhance } from './enhancer.ts'
import { fieldPrompt } from './fieldPrompt.ts'
import { writeText } from './writeText.ts'

export function registerPromptHandlers(): void {
  handleSuccess('ai:enhance', async (field, currentValue, context) => {
    const request = {
      systemPrompt: fieldPrompt(field, currentValue, context),
      messages: [{ role: 'user', content: 'Improve the text as instructed.' }],
      maxTokens: 200,
    } as const
    const { allowedProviderIds = [] } = context
    const agent = { name: 'this agent', aiPermissions: { allowedProviderIds } }
    return { value: await writeText(request, { caller: 'ai:enhance', agent }) }
  })

  // When no model answers, enhance returns the text unchanged instead of throwing, so success is
  // true then, too, and provider 'none' marks the difference.
  handle('ai:optimizePrompt', async request => ({ success: true, ...(await enhance(request)) }))
}
