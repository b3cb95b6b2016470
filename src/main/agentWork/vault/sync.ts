import { setImmediate } from 'node:timers/promises'
import type { VaultSyncResult } from '../../../contract/index.ts'
import { forUser } from '../../frame/errors/index.ts'
import { type Arrival, ChangedMeanwhile, hashOf, overwrite, workOnFiles } from '../../frame/fileWork/index.ts'
import { DEFAULT_WS_ID, db, WORKSPACE_DIR } from '../../frame/storage/index.ts'
import {
  agentFolderPath,
  GLOBAL_MEMORY_PATH,
  getAgent,
  markVaultDirty,
  PROTECTED_FILES,
  scaffoldTemplateFor,
  takeVaultDirty,
} from '../../records/agents/index.ts'
import { reportConflict, reportRestored } from './notices.ts'
import {
  endRestored,
  getVaultPath,
  isElsewhere,
  isRestored,
  isThere,
  keepMirrorState,
  mirroredFiles,
  noteSynced,
  readMirrorState,
  vaultOwner,
} from './state.ts'

const NOTHING = { ran: false, toVault: 0, toWorkspace: 0, conflicts: 0, errors: 0 } as const

/** By file: the text of a new one before and after the agent's name. */
const BLANKS = Object.fromEntries(
  PROTECTED_FILES.map(file => {
    const [start = '', end = ''] = (scaffoldTemplateFor(file, '\n\n\n') ?? '').split('\n\n\n')
    return [file, [start, end] as const]
  }),
)

let underWay: Promise<VaultSyncResult> | null = null

/** Brings the agents' files and their copies in the vault together. */
export async function runVaultSync(): Promise<VaultSyncResult> {
  if (!getVaultPath()) return { ...NOTHING, reason: 'no-vault' }
  if (underWay) return { ...NOTHING, reason: 'already-running' }
  underWay = pass(getVaultPath())
  try {
    return await underWay
  } finally {
    underWay = null
  }
}

/**
 * Waits for a pass that is under way, and then does another. For callers with a change that the first may have missed.
 */
export async function syncAnew(): Promise<VaultSyncResult> {
  await underWay?.catch(() => {})
  return runVaultSync()
}

/** Does a pass if agents' files have changed since the last one. */
export async function syncIfDirty(): Promise<boolean> {
  if (!takeVaultDirty()) return false
  const { ran, reason } = await runVaultSync()
  if (reason === 'already-running') markVaultDirty()
  return ran
}

async function pass(vault: string): Promise<VaultSyncResult> {
  if (!(await isThere(vault))) return { ...NOTHING, reason: 'vault-missing' }
  const before = readMirrorState()
  const {
    state = before,
    toVault,
    arrivals,
    conflicts,
    keptPaths,
    failures,
  } = await workOnFiles('mirrorVault', {
    vault,
    owner: vaultOwner(),
    home: WORKSPACE_DIR,
    agents: namedAgents().map(agent => ({ ...agent, folder: agentFolderPath(agent.id) })),
    files: mirroredFiles(),
    blanks: BLANKS,
    globalMemory: GLOBAL_MEMORY_PATH,
    state: before,
    isRestored: isRestored(),
    isElsewhere: isElsewhere(vault),
  })
  const problems = failures.map(({ what, message, ...refusal }) =>
    forUser(Object.assign(new Error(message), refusal), `[Vault] ${what}`),
  )
  const settled = [...conflicts]
  const arrived: Record<string, string> = {}
  let toWorkspace = 0
  for (const arrival of arrivals) {
    // Lets other requests be answered in between.
    await setImmediate()
    try {
      if (!isWanted(arrival, vault)) continue
      overwrite(arrival.path, arrival.bytes, arrival.seen)
      arrived[arrival.key] = hashOf(arrival.bytes)
      if (arrival.conflict) settled.push(arrival.conflict)
      else toWorkspace++
    } catch (error) {
      if (error instanceof ChangedMeanwhile) continue
      problems.push(forUser(error, `[Vault] skipped ${arrival.agentName}/${arrival.file}`))
    }
  }
  for (const conflict of settled) reportConflict(conflict)
  if (keptPaths.length > 0) reportRestored(vault, keptPaths)
  // If the user has chosen another vault meanwhile, this result doesn't belong to it.
  if (getVaultPath() === vault) {
    const isNew = state !== before || arrivals.length > 0
    if (failures.length === 0) endRestored()
    keepMirrorState(isNew && { ...state, baselines: { ...state.baselines, ...arrived } })
    noteSynced(vault)
  }
  return {
    ran: true,
    toVault,
    toWorkspace,
    conflicts: settled.length,
    errors: problems.length,
    problem: problems[0],
  }
}

/** A pass comes often, and to read the whole records would take it longer than all else here. */
const namedAgents = () =>
  db.all<{ id: string; name: string }>('SELECT id, name FROM agents WHERE workspace_id = ? ORDER BY rowid', [
    DEFAULT_WS_ID,
  ])

const isWanted = ({ agentId }: Arrival, vault: string) =>
  getVaultPath() === vault && (agentId === null || getAgent(agentId) !== null)
