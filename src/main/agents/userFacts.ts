import { appendToAgentFile, readAgentFile } from './files.ts'
import { USER_FILE } from './templates.ts'

const HEADING = '## Recorded facts (stated by the user, via profile.update)'
const MAX_LENGTH = 380

/** Notes what the user has said about themselves in the chief's file about them. */
export function appendUserFact(agentId: string, fact: string): void {
  const text = fact.replace(/\s+/g, ' ').trim()
  if (!text) throw new Error('profile fact must not be empty')
  const line = `- ${shortened(text)} (noted ${new Date().toISOString().slice(0, 10)})`
  appendToAgentFile(agentId, USER_FILE, hasHeading(agentId) ? line : `${HEADING}\n${line}`)
}

function shortened(text: string): string {
  if (text.length <= MAX_LENGTH) return text
  // Half a character at the end would be stored as a replacement mark.
  return `${text.slice(0, MAX_LENGTH).replace(/[\uD800-\uDBFF]$/, '')}…`
}

function hasHeading(agentId: string): boolean {
  try {
    return readAgentFile(agentId, USER_FILE).includes(HEADING)
  } catch {
    return false
  }
}
