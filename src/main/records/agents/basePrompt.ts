import type { AgentProfile, AgentRole } from '../../../contract/index.ts'

const TONES = new Map([
  ['professional', 'in a clear, professional manner'],
  ['technical', 'with technical precision and detail'],
  ['creative', 'with creativity and originality'],
  ['concise', 'concisely and directly'],
  ['friendly', 'in a warm, approachable way'],
])

const FORMATS = new Map([
  ['prose', 'well-structured prose'],
  ['structured', 'structured, organized output'],
  ['markdown', 'markdown-formatted output'],
  ['json', 'JSON format'],
  ['bullet_points', 'bullet points'],
])

/** The prompt of an agent whose user has written none. */
export function buildSystemPrompt(role: AgentRole, profile: AgentProfile): string {
  const override = profile.systemPromptOverride?.trim()
  if (override) return override
  const tone = TONES.get(profile.tone) ?? 'professionally'
  const format = FORMATS.get(profile.outputFormat) ?? 'clear output'
  const expertise = role.expertiseTags.join(', ') || 'general tasks'
  return (
    `You are ${role.jobTitle} in the ${role.department} department. ${role.primaryResponsibility} ` +
    `You communicate ${tone} and produce ${format}. Your areas of expertise include: ${expertise}.`
  )
}
