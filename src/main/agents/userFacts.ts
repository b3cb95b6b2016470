import { ExplainedError } from '../errors/index.ts'
import { firstPart } from '../text/index.ts'
import { appendToAgentFile, readAgentFileIfThere } from './files.ts'
import { USER_FILE } from './templates.ts'

const HEADING = '## Recorded facts (stated by the user, via profile.update)'
const MAX_LENGTH = 380

/** Notes what the user has said about themselves in the chief's file about them, and answers what it holds now. */
export function appendUserFact(agentId: string, fact: string): string {
  const text = fact.replace(/\s+/g, ' ').trim()
  if (!text) throw new ExplainedError('profile fact must not be empty')
  const kept = text.length > MAX_LENGTH ? `${firstPart(text, MAX_LENGTH)}…` : text
  const line = `- ${kept} (noted ${new Date().toISOString().slice(0, 10)})`
  const hasHeading = readAgentFileIfThere(agentId, USER_FILE).includes(HEADING)
  appendToAgentFile(agentId, USER_FILE, hasHeading ? line : `${HEADING}\n${line}`)
  return kept
}
