import { db } from '../../frame/storage/index.ts'

/** What makes an agent a system agent; empty for the workforce and for an unknown agent. */
export function getAgentPrivilegedRoles(agentId: string): string[] {
  const agent = db.get<{ privileged_roles: string | null }>(
    'SELECT privileged_roles FROM agents WHERE id = ?',
    [agentId],
  )
  return parseRoleList(agent?.privileged_roles)
}

export function parseRoleList(stored: string | null | undefined): string[] {
  try {
    const roles: unknown = JSON.parse(stored || '[]')
    return Array.isArray(roles) ? roles : []
  } catch {
    return []
  }
}
