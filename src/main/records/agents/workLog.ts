import type { Project } from '../../../contract/index.ts'
import { oneLine } from '../../frame/storage/index.ts'
import { besideEnvelopes, firstPart } from '../../frame/text/index.ts'
import { appendToAgentFile } from './files.ts'

/** Notes in the agent's Memory.md that it has done this, and whether that was more than a text. */
export function logWork(
  agentId: string,
  request: string,
  project?: Pick<Project, 'id' | 'name'> | null,
  mark?: string,
): void {
  const entry = [
    '---',
    `Date: ${new Date().toISOString()}`,
    `Task: "${oneLine(firstPart(besideEnvelopes(request), 200))}"`,
    ...(project ? [`Project: ${oneLine(project.name)} (${project.id})`] : []),
    `Outcome: done${mark ? ` (${mark})` : ''}`,
  ]
  appendToAgentFile(agentId, 'Memory.md', entry.join('\n'))
}
