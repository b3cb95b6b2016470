import type { Agent } from '../../contract/index.ts'
import { getMemoryContext } from '../memory/index.ts'
import { buildSkillPromptLayers } from '../skills/index.ts'

/** The agent's own prompt with its skills, and what it shares with the other agents. */
export function systemPromptFor({ id, workspaceId, systemPrompt }: Agent, taskText: string): string {
  const { alwaysLayer, injectedBodies } = buildSkillPromptLayers(id, taskText)
  return [systemPrompt, alwaysLayer, sharedMemory(workspaceId, id), injectedBodies]
    .filter(Boolean)
    .join('\n\n')
}

function sharedMemory(workspaceId: string, agentId: string): string {
  const lines = Object.entries(getMemoryContext(workspaceId, agentId)).map(
    ([key, value]) => `${key}: ${typeof value === 'object' ? JSON.stringify(value) : value}`,
  )
  return lines.length > 0 ? ['## Shared Memory', ...lines].join('\n') : ''
}
