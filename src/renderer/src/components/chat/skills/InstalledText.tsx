/*
 * Reads SKILL.md of a skill as one agent has it installed and hands the raw text or the failure to
 * SkillText, with agent and skill as the request's dependencies.
 */
import { useRequest } from '../../../../shared/index.ts'
import { SkillText } from './SkillText.tsx'

interface InstalledTextProps {
  agentId: string
  skillId: string
  height: number
}

/** What an installed skill tells its agent, letter by letter. */
export function InstalledText({ agentId, skillId, height }: InstalledTextProps) {
  const text = useRequest(
    () => window.tavik.skillsLib.readFile(agentId, skillId, 'SKILL.md'),
    [agentId, skillId],
  )
  return <SkillText text={text.value} error={text.error && `Failed to read: ${text.error}`} height={height} />
}
