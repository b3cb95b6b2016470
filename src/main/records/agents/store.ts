import { randomUUID } from 'node:crypto'
import { USED_BY_OTHERS } from '../../../contract/agents.ts'
import { beginsWithCall, calledIn } from '../../../contract/called.ts'
import type { Agent, AgentMeta, AgentPatch, NewAgentInput, TokenUse } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { DEFAULT_WS_ID, db, getAppPref, json, setAppPref, table, value } from '../../frame/storage/index.ts'
import { buildSystemPrompt } from './basePrompt.ts'
import { defaultProfile, defaultRole, normalizeAIPerms, normalizeProfile, normalizeRole } from './defaults.ts'
import { getAgentPrivilegedRoles, parseRoleList } from './roles.ts'
import { scaffoldAgentFolder } from './scaffold.ts'

const agents = table<Agent>('agents', {
  id: value(),
  workspaceId: value(),
  name: value(),
  icon: value(),
  color: value(),
  role: {
    column: 'role_data',
    read: stored => normalizeRole(JSON.parse(String(stored))),
    write: JSON.stringify,
    otherwise: defaultRole(),
  },
  profile: {
    column: 'profile_data',
    read: stored => normalizeProfile(JSON.parse(String(stored))),
    write: JSON.stringify,
    otherwise: defaultProfile(),
  },
  aiPermissions: {
    read: stored => normalizeAIPerms(JSON.parse(String(stored))),
    write: given => JSON.stringify(normalizeAIPerms(given)),
  },
  appPermissions: json(undefined, []),
  webPlatformPermissions: {
    read: stored => JSON.parse(String(stored || '[]')),
    write: given => JSON.stringify(given),
  },
  systemPrompt: value(),
  status: value(),
  meta: {
    read: stored => ({ tasksCompleted: 0, totalTokensUsed: 0, ...JSON.parse(String(stored)) }),
    write: JSON.stringify,
  },
  privilegedRoles: {
    read: stored => parseRoleList(stored as string | null),
    write: roles => (roles.length > 0 ? JSON.stringify(roles) : null),
  },
})

export const getAgent = (id: string): Agent | null => agents.get(id)

/** All agents, in the order of their creation. */
export const listAgents = (workspaceId: string): Agent[] => agents.where({ workspaceId }, 'ORDER BY rowid')

export function createAgent(input: NewAgentInput): Agent {
  const role = normalizeRole(input.role)
  const profile = normalizeProfile(input.profile)
  return addAgent({
    workspaceId: input.workspaceId,
    name: input.name,
    icon: input.icon,
    color: input.color,
    role,
    profile,
    aiPermissions: normalizeAIPerms(input.aiPermissions),
    appPermissions: input.appPermissions ?? [],
    webPlatformPermissions: input.webPlatformPermissions ?? [],
    systemPrompt: input.systemPrompt || buildSystemPrompt(role, profile),
    privilegedRoles: [],
  })
}

/** An agent whose folder can't be made isn't stored either. */
export function addAgent(fields: Omit<Agent, 'id' | 'status' | 'meta'>): Agent {
  const now = new Date().toISOString()
  return db.transaction(() => {
    const agent = agents.insert({
      ...fields,
      id: randomUUID(),
      status: 'idle',
      meta: { tasksCompleted: 0, totalTokensUsed: 0, lastActiveAt: null, createdAt: now, updatedAt: now },
    })
    scaffoldAgentFolder(agent.id, agent.name)
    return agent
  })
}

let whenChanged = () => {}

/** Hands in what follows from an agent's new rights. */
export function onAgentChanged(follow: typeof whenChanged): void {
  whenChanged = follow
}

/** Changes an agent. If the patch has no prompt, it is made anew from role and profile. */
export function updateAgent(id: string, patch: AgentPatch): Agent | null {
  refuseSystemAgent(id, 'update')
  const agent = getAgent(id)
  if (!agent) return null
  const role = patch.role ?? agent.role
  const profile = patch.profile ?? agent.profile
  const changed = agents.update(id, {
    ...patch,
    systemPrompt: patch.systemPrompt || buildSystemPrompt(role, profile),
    meta: { ...agent.meta, updatedAt: new Date().toISOString() },
  })
  whenChanged()
  return changed
}

/** Sets the status of any agent, system agents included. */
export function updateAgentStatus(id: string, status: string): void {
  db.run('UPDATE agents SET status = ? WHERE id = ?', [status, id])
}

/** Deletes an agent, and answers whether there was one. Its folder stays, and so does what other records say of it. */
export function deleteAgent(id: string): boolean {
  refuseSystemAgent(id, 'delete')
  return db.transaction(() => {
    const agent = getAgent(id)
    const { totalTokensUsed = 0, answersNotCounted = 0 } = agent?.meta ?? {}
    noteOthersUse({ totalTokensUsed, answersNotCounted })
    if (agent) {
      const { name, aiPermissions } = agent
      setAppPref(DELETED, JSON.stringify([...deletedAuthors(), { id, name, aiPermissions }]))
    }
    return agents.remove(id)
  })
}

/** What decides who may read an agent's work. */
export type Author = Pick<Agent, 'id' | 'name' | 'aiPermissions'>

/** Preference with the deleted agents. Their work is still there, and people go on speaking to them. */
const DELETED = 'deleted_limited_agents'

const deletedAuthors = (): Author[] => JSON.parse(getAppPref(DELETED) ?? '[]')

/** All agents whose work there may be, deleted ones included. */
export const listAuthors = (workspaceId: string): Author[] => [
  ...listAgents(workspaceId),
  ...deletedAuthors(),
]

export const getAuthor = (id: string): Author | null =>
  getAgent(id) ?? deletedAuthors().find(author => author.id === id) ?? null

/** The ids of all who have this name, or had it when they were deleted. */
export const authorsNamed = (name: string): string[] =>
  [
    ...db.all<Pick<Author, 'id'>>('SELECT id FROM agents WHERE name = ?', [name]),
    ...deletedAuthors().filter(author => author.name === name),
  ].map(({ id }) => id)

/**
 * The name of a deleted agent for whom a request is meant, by the user's choice or because it begins by speaking to them.
 * Nobody else gets it then: other providers might read it.
 */
export function findGone(request: string, chosenId = ''): string | null {
  if (chosenId) return getAgent(chosenId) ? null : (getAuthor(chosenId)?.name ?? null)
  const gone = deletedAuthors().filter(({ name }) => beginsWithCall(name, request))
  const hired = listAgents(DEFAULT_WS_ID).filter(({ privilegedRoles }) => privilegedRoles.length === 0)
  const called = calledIn<Author>(request, [...hired, ...gone])
  return called && gone.includes(called) ? called.name : null
}

/** Counts a finished task. */
export const incrementAgentTaskCount = (id: string): void =>
  noteWork(id, ({ tasksCompleted }) => ({ tasksCompleted: tasksCompleted + 1 }))

/** Counts what a model has used for the agent; null where its vendor doesn't say. */
export function addTokensUsed(id: string | null, tokens: number | null): void {
  const used = { totalTokensUsed: tokens ?? 0, answersNotCounted: tokens === null ? 1 : 0 }
  if (id && getAgent(id)) noteWork(id, meta => sumOf(meta, used))
  else noteOthersUse(used)
}

const sumOf = (one: TokenUse, other: TokenUse): TokenUse => ({
  totalTokensUsed: one.totalTokensUsed + other.totalTokensUsed,
  answersNotCounted: (one.answersNotCounted ?? 0) + (other.answersNotCounted ?? 0),
})

/** Counts use that belongs to no agent: that of the application before it had a chief, and of agents deleted since. */
function noteOthersUse(used: TokenUse): void {
  const before: TokenUse = JSON.parse(getAppPref(USED_BY_OTHERS) ?? '{"totalTokensUsed":0}')
  setAppPref(USED_BY_OTHERS, JSON.stringify(sumOf(before, used)))
}

function noteWork(id: string, change: (meta: AgentMeta) => Partial<AgentMeta>): void {
  const agent = getAgent(id)
  if (!agent) return
  const now = new Date().toISOString()
  const { meta } = agent
  agents.update(id, { meta: { ...meta, ...change(meta), lastActiveAt: now, updatedAt: now } })
}

function refuseSystemAgent(id: string, operation: 'update' | 'delete'): void {
  const roles = getAgentPrivilegedRoles(id)
  if (roles.length === 0) return
  const message =
    `[Agents] Blocked attempt to ${operation} system agent ${id} (${roles.join(',')}) — ` +
    'system agents are immutable via the generic path'
  console.error(message)
  throw new ExplainedError(message)
}
