/*
 * Words the system prompt for improving one field of a profile. The field's name picks the
 * wording, and details of the agent are woven in where that wording uses them. Each variant asks
 * for the bare result, because the answer goes back as the field's new value.
 */
import type { EnhanceContext } from '../../../contract/index.ts'

/** How a model is asked to improve one field of an agent's profile. */
export function fieldPrompt(field: string, value: string, context: EnhanceContext): string {
  // Because of ||, an empty string gets the default as well as a missing value, so the sentences
  // below have no gaps.
  const jobTitle = context.jobTitle || 'professional'
  const department = context.department || 'operations'
  const tone = context.tone || 'professional'
  const outputFormat = context.outputFormat || 'prose'

  switch (field) {
    case 'primaryResponsibility':
      return `You are helping define an AI agent's role. The agent is a ${jobTitle} in the ${department} department.

The user wrote this primary responsibility: "${value}"

Rewrite it as a single clear, specific sentence. Return only the improved sentence, in the language of the user's text.`
    case 'expertiseTags':
      return `You are helping define an AI agent's expertise. The agent is a ${jobTitle}.

The user listed: "${value}"

Suggest 5-8 specific, relevant expertise tags as a comma-separated list. Return only the tags, in the language of the user's text.`
    case 'workStyle':
      return `You are helping define an AI agent's work style. The agent is a ${jobTitle}. Its tone is ${tone} and its output format is ${outputFormat}.

The user wrote: "${value}"

Rewrite as 2-3 sentences describing how the agent approaches tasks. Return only the improved text, in the language of the user's text.`
    // A field without wording of its own isn't an error: it gets a general request that leaves out
    // the agent's details.
    default:
      return `Improve this text for an AI agent: "${value}"

Return only the improved text, in the language of the user's text.`
  }
}
