import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { messageOf } from '../../errors/index.ts'
import { type Folders, placeAgents, vaultAgentDir } from './agentFolders.ts'
import { type Claim, claimVault } from './claimVault.ts'
import { type Attempt, ChangedMeanwhile, hashOf, overwrite, readIfThere } from './files.ts'
import { type Arrival, type Conflict, type Mirrored, mirrorFile, type Outcome } from './mirrorFile.ts'
import { GLOBAL_MEMORY_FILE, TOP_INDEX_FILE, VAULT_SUBFOLDER } from './naming.ts'
import { buildAgentHub, buildTopIndex, hubFileName } from './notes.ts'

type Hashes = Readonly<Record<string, string>>

/** What a pass leaves for the next one. */
export interface MirrorState extends Folders {
  /** The hash that both copies of a file had when they were last equal. */
  readonly baselines: Hashes
  /** The hashes that each index note had as it was written, the latest last, in whichever vault. */
  readonly indexHashes: Hashes
}

interface MirrorOrder extends Claim {
  /** The workspace's agents, each with the folder that holds its files. */
  readonly agents: readonly { readonly id: string; readonly name: string; readonly folder: string }[]
  readonly files: readonly string[]
  /** How each file begins and ends before anybody has written in it; between the two stands its agent's name. */
  readonly blanks: Readonly<Record<string, readonly [start: string, end: string]>>
  readonly globalMemory: string
  readonly state: MirrorState
  /** Whether this is the first time since the workspace was restored. */
  readonly isRestored: boolean
  /** Whether this vault was somewhere else before, or is another one. */
  readonly isElsewhere: boolean
}

/** An error, of which only the plain fields get out of a thread. */
interface MirrorFailure {
  readonly what: string
  readonly message: string
  readonly code?: string
  readonly syscall?: string
}

interface MirrorOutcome {
  /** Undefined if nothing has changed. */
  readonly state: MirrorState | undefined
  readonly toVault: number
  readonly arrivals: readonly Arrival[]
  readonly conflicts: readonly Conflict[]
  /** Where texts of the vault were kept when restored ones took their place. */
  readonly keptPaths: readonly string[]
  readonly failures: readonly MirrorFailure[]
}

/** Brings a vault and the workspace to the same texts, as far as this can be done from the side of the vault. */
export function mirrorVault(order: MirrorOrder): MirrorOutcome {
  const { vault, agents, files, blanks, state, isRestored, isElsewhere } = order
  const failures: MirrorFailure[] = []
  const attempt: Attempt = (what, work) => {
    try {
      work()
    } catch (error) {
      // Somebody is writing the file, so it is looked at again the next time.
      if (error instanceof ChangedMeanwhile) return
      const { code, syscall } = error as NodeJS.ErrnoException
      failures.push({ what, message: messageOf(error), code, syscall })
    }
  }
  claimVault(order)
  const root = join(vault, VAULT_SUBFOLDER)
  const folders = placeAgents(root, agents, state, attempt)

  const isBlank = (file: string, text: string) => {
    const [start, end] = blanks[file] ?? []
    if (start === undefined || end === undefined || !text.startsWith(start) || !text.endsWith(end))
      return false
    return !text.slice(start.length, -end.length).includes('\n')
  }
  const baselines = { ...state.baselines }
  const outcomes: Outcome[] = []
  for (const one of mirroredFiles(root, folders, order)) {
    const shown = one.agentId ? `${basename(one.vaultFolder)}/${one.file}` : one.file
    attempt(`skipped ${shown}`, () => {
      const before = baselines[one.key]
      // If this fails, nobody knows any more what both sides had.
      if (isElsewhere) delete baselines[one.key]
      const baseline = isElsewhere && !isAsBefore(one, before) ? undefined : before
      const outcome = mirrorFile(one, baseline, isBlank, isRestored)
      if (outcome.baseline) baselines[one.key] = outcome.baseline
      outcomes.push(outcome)
    })
  }
  const indexHashes = writeIndexNotes(root, folders, files, state.indexHashes, attempt)
  const next = { ...folders, baselines, indexHashes }
  return {
    state: isDeepStrictEqual(next, state) ? undefined : next,
    toVault: outcomes.filter(({ isSent }) => isSent).length,
    arrivals: outcomes.flatMap(({ arrival }) => arrival ?? []),
    conflicts: outcomes.flatMap(({ conflict }) => conflict ?? []),
    keptPaths: outcomes.flatMap(({ keptPath }) => keptPath ?? []),
    failures,
  }
}

/** Whether the vault's copy is still the one that both sides had. Else it may be older than that, not only newer. */
function isAsBefore({ vaultFolder, file }: Mirrored, before: string | undefined): boolean {
  const copy = readIfThere(join(vaultFolder, file))
  return copy !== undefined && hashOf(copy) === before
}

function mirroredFiles(root: string, { mapping }: Folders, { agents, files, globalMemory }: MirrorOrder) {
  const folders = new Map(agents.map(({ id, folder }) => [id, folder]))
  const ofAgents = mapping.flatMap(({ agentId, agentName, folderName }): Mirrored[] => {
    const vaultFolder = vaultAgentDir(root, folderName)
    return files.map(file => ({
      key: `${agentId}/${file}`,
      agentId,
      agentName,
      file,
      path: join(folders.get(agentId) ?? '', file),
      vaultFolder,
    }))
  })
  const shared: Mirrored = {
    key: GLOBAL_MEMORY_FILE,
    agentId: null,
    agentName: 'Memory Manager',
    file: GLOBAL_MEMORY_FILE,
    path: globalMemory,
    vaultFolder: root,
  }
  return [...ofAgents, shared]
}

/** How many texts of a note are known again. A vault that comes back after that many changes keeps its old note. */
const MOST_KNOWN = 20

/** Writes the notes that link to all others. One that somebody else has written or changed is left alone. */
function writeIndexNotes(
  root: string,
  { mapping }: Folders,
  files: readonly string[],
  before: Hashes,
  attempt: Attempt,
): Hashes {
  const hashes = { ...before }
  const write = (key: string, path: string, text: string) =>
    attempt(`index note ${basename(path)} failed`, () => {
      const there = readIfThere(path)
      const bytes = Buffer.from(text)
      const known = hashes[key]?.split(' ') ?? []
      if (!there?.equals(bytes)) {
        const now = there && hashOf(there)
        if (now && !known.includes(now)) return
        overwrite(path, bytes, now)
      }
      const hash = hashOf(bytes)
      hashes[key] = [...known.filter(each => each !== hash), hash].slice(-MOST_KNOWN).join(' ')
    })
  for (const { agentId, folderName } of mapping) {
    const path = join(vaultAgentDir(root, folderName), hubFileName(folderName))
    write(`hub:${agentId}`, path, buildAgentHub(folderName, files))
  }
  const hasGlobalMemory = existsSync(join(root, GLOBAL_MEMORY_FILE))
  write('top', join(root, TOP_INDEX_FILE), buildTopIndex(mapping, hasGlobalMemory))
  return hashes
}
