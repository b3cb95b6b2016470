import type { InstalledSkill, SkillAcquisitionResult } from '../../contract/index.ts'
import { ExplainedError } from '../errors/index.ts'

/** Skills can't be installed yet, so no agent has one. */
export const listInstalledSkills = (_agentId?: string): InstalledSkill[] => []

/** What an agent's installed skills add to its system prompt for a task. */
export const buildSkillPromptLayers = (_agentId: string, _taskText: string) => ({
  alwaysLayer: '',
  injectedBodies: '',
})

/**
 * Looks for skills that bring a missing ability, and tells the conversation what it found: a message with the event
 * "acquisition", from `tell` in `conversations`.
 */
export async function runSkillAcquisition(
  _sessionId: string,
  _query: string,
  _agentName?: string,
): Promise<SkillAcquisitionResult> {
  throw new ExplainedError('Searching for skills is not available yet.')
}
