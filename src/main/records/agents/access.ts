import { ExplainedError } from '../../frame/errors/index.ts'
import { isSameFileName } from './folder.ts'
import { getAgentPrivilegedRoles } from './roles.ts'
import { USER_FILE } from './templates.ts'

const HR_WRITABLE_FILES: readonly string[] = ['Learn.md', 'Knowledge.md', 'Skills.md']

export class AgentFileAccessError extends ExplainedError {
  override readonly name = 'AgentFileAccessError'
}

/** Throws unless the first agent may do this with the other's file, or with its whole folder if no file is named. */
export function checkAgentFileAccess(
  requestingAgentId: string,
  targetAgentId: string,
  operation: 'read' | 'write',
  filename?: string,
): void {
  if (requestingAgentId === targetAgentId) return
  const refusal = refusalFor(getAgentPrivilegedRoles(requestingAgentId), targetAgentId, operation, filename)
  if (refusal) throw new AgentFileAccessError(`Agent ${requestingAgentId} ${refusal}`)
}

export function canWriteGlobalMemory(agentId: string): boolean {
  const roles = getAgentPrivilegedRoles(agentId)
  return roles.includes('chief') || roles.includes('memory_manager')
}

function refusalFor(
  roles: readonly string[],
  target: string,
  operation: 'read' | 'write',
  filename?: string,
): string | null {
  const role = ['chief', 'hr', 'memory_manager'].find(name => roles.includes(name))
  if (!role) return `does not have permission to ${operation} agent ${target}'s folder.`
  if (operation === 'read') {
    const isPrivate = role !== 'chief' && filename !== undefined && isSameFileName(filename, USER_FILE)
    return isPrivate ? `(${role}) may not read User.md — this file is Chief-exclusive.` : null
  }
  if (role !== 'hr') return `(${role}) may not write into agent ${target}'s folder.`
  if (filename !== undefined && HR_WRITABLE_FILES.includes(filename)) return null
  return (
    `(hr) may not write ${filename ?? 'that file'} in agent ${target}'s folder — ` +
    `HR may only write ${HR_WRITABLE_FILES.join(', ')}.`
  )
}
