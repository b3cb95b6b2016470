import type { Project } from '../../contract/index.ts'
import { oneLine } from '../storage/index.ts'
import { besideEnvelopes, firstPart } from '../text/index.ts'
import { appendToAgentFile } from './files.ts'

/** A step that runs every day would fill any model's room with the days before. */
const SHOWN = 10

const ENTRY = /^---\r?\nDate: .*\r?\nTask: ".*"\r?\n(?:Project: .*\((.*)\)\r?\n)?Outcome: done(?:\r?\n)*/gm

/** Notes in the agent's Memory.md that it has done this. */
export function logWork(
  agentId: string,
  request: string,
  project?: Pick<Project, 'id' | 'name'> | null,
): void {
  const entry = [
    '---',
    `Date: ${new Date().toISOString()}`,
    `Task: "${oneLine(firstPart(besideEnvelopes(request), 200))}"`,
    ...(project ? [`Project: ${oneLine(project.name)} (${project.id})`] : []),
    'Outcome: done',
  ]
  appendToAgentFile(agentId, 'Memory.md', entry.join('\n'))
}

/** The same text with only the newest of these notes, and none of them from another project. */
export function withNewestWork(text: string, projectId: string | null): string {
  const isShown = (project: string | undefined) => (project ?? null) === projectId
  let older = [...text.matchAll(ENTRY)].filter(([, project]) => isShown(project)).length - SHOWN
  return text.replace(ENTRY, (entry, project) => (isShown(project) && older-- <= 0 ? entry : ''))
}
