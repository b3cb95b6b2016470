import { oneLine } from '../storage/index.ts'
import { besideEnvelopes, firstPart } from '../text/index.ts'
import { appendToAgentFile } from './files.ts'

/** A step that runs every day would fill any model's room with the days before. */
const SHOWN = 10

const ENTRY = /^---\r?\nDate: .*\r?\nTask: ".*"\r?\nOutcome: done(?:\r?\n)*/gm

/** Notes in the agent's Memory.md that it has done this. */
export function logWork(agentId: string, request: string): void {
  const entry = [
    '---',
    `Date: ${new Date().toISOString()}`,
    `Task: "${oneLine(firstPart(besideEnvelopes(request), 200))}"`,
    'Outcome: done',
  ]
  appendToAgentFile(agentId, 'Memory.md', entry.join('\n'))
}

/** The same text with only the newest of these notes. */
export function withNewestWork(text: string): string {
  let older = (text.match(ENTRY)?.length ?? 0) - SHOWN
  return text.replace(ENTRY, entry => (older-- > 0 ? '' : entry))
}
