/*
 * Turns what a parameter says into the id of a record, with one resolver for each kind of
 * reference. Most of them list the candidates and leave the choice to matchByIdOrName; tasks are
 * looked up in the database instead. A step is sought in the workflow resolved before it, so the
 * workflow has to be declared first. A value that finds nothing, or too much, gives an error
 * sentence instead of throwing.
 */
import { listAgents } from '../../agents/index.ts'
import { listPlatformCredentials } from '../../connections/index.ts'
import { listChiefSessions } from '../../conversations/index.ts'
import { listCurricula } from '../../education/index.ts'
import { listPolicies } from '../../governance/index.ts'
import { listClients, listProjects } from '../../organisation/index.ts'
import { listProviders } from '../../providers/index.ts'
import { listInstalledSkills } from '../../skills/index.ts'
import { db } from '../../storage/index.ts'
import { getTask } from '../../tasks/index.ts'
import { getWorkflowSteps, listWorkflows } from '../../workflows/index.ts'
import { loadRegistry } from '../../workspaces/index.ts'
import type { CapabilityParams, ReferenceType } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { matchByIdOrName, quoted, type Resolution, severalIds } from './match.ts'

/** `resolved` holds the parameters that are declared before this one. */
type Resolver = (value: string, context: DispatchContext, resolved: CapabilityParams) => Resolution

/** How each kind of reference finds its record. */
export const RESOLVERS: Readonly<Record<ReferenceType, Resolver>> = {
  agentRef: named('agent', ({ workspaceId }) => listAgents(workspaceId)),
  workflowRef: named('workflow', listWorkflows),
  stepRef: named('step', (_context, { workflow }) => getWorkflowSteps(String(workflow))),
  providerRef: named('provider', listProviders),
  policyRef: among(
    'policy',
    ({ workspaceId }) => listPolicies(workspaceId),
    policy => policy.title,
  ),
  taskRef: resolveTask,
  sessionRef: among('conversation', listChiefSessions, session => session.title ?? session.defaultTitle),
  connectionRef: among(
    'connection',
    ({ workspaceId }) => listPlatformCredentials(workspaceId),
    connection => connection.platformId,
  ),
  projectRef: named('project', () => listProjects()),
  clientRef: named('client', () => listClients()),
  workspaceRef: named('workspace', loadRegistry),
  curriculumRef: among(
    'curriculum',
    () => listCurricula(),
    curriculum => curriculum.domain,
  ),
  // A skill's id serves as its name too, so the id is also found in another case, and the error
  // lists ids as what is known.
  skillRef: (value, _context) =>
    matchByIdOrName(
      value,
      listInstalledSkills(),
      skill => skill.skillId,
      skill => skill.skillId,
      'installed skill',
    ),
}

/**
 * This and named() have to stay function declarations: RESOLVERS calls them while the module
 * loads, before a const down here would have its value. The list is fetched anew at each
 * resolution, so it follows changes to the records.
 */
function among<Row extends { readonly id: string }>(
  kind: string,
  list: (context: DispatchContext, resolved: CapabilityParams) => readonly Row[],
  nameOf: (row: Row) => string,
): Resolver {
  return (value, context, resolved) =>
    matchByIdOrName(value, list(context, resolved), row => row.id, nameOf, kind)
}

function named(
  kind: string,
  list: (
    context: DispatchContext,
    resolved: CapabilityParams,
  ) => readonly { readonly id: string; readonly name: string }[],
): Resolver {
  return among(kind, list, row => row.name)
}

/** Tasks have no name, and there can be very many. */
function resolveTask(value: string): Resolution {
  // The whole id comes first, so an id that is also the beginning of longer ones still finds its
  // own task. An empty value skips the search by beginning, which would otherwise match any task.
  const wanted = value.trim()
  if (getTask(wanted)) return { id: wanted }
  const begun = wanted ? taskIdsFrom(wanted) : []
  const [id] = begun
  if (id === undefined) return { error: `No task with id '${quoted(value)}' exists.` }
  return begun.length === 1 ? { id } : { error: severalIds(value, begun, 'task') }
}

/**
 * The upper bound is the beginning followed by the highest Unicode code point: 'ab' finds 'ab' and
 * 'ab7', but not 'ac'. Unlike with LIKE, '%' and '_' in the value are no wildcards. Two rows would
 * do to see that it is ambiguous; the others are named in the error.
 */
const taskIdsFrom = (beginning: string) =>
  db
    .all<{ id: string }>(
      'SELECT id FROM tasks WHERE id BETWEEN ?1 AND ?1 || char(1114111) ORDER BY id LIMIT 5',
      [beginning],
    )
    .map(task => task.id)
