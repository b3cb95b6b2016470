import { randomUUID } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { VaultStatus } from '../../../contract/index.ts'
import type { MirrorState } from '../../frame/fileWork/index.ts'
import { getAppPref, setAppPref } from '../../frame/storage/index.ts'
import { PROTECTED_FILES, USER_FILE } from '../../records/agents/index.ts'

const PATH = 'vault_path'
const INCLUDE_USER = 'vault_include_user_md'
const LAST_SYNC = 'vault_last_sync_at'
const OWNER = 'vault_owner'
const RESTORED = 'vault_restored'
/** Preference: the vault that was last brought together with the workspace. */
const SYNCED = 'vault_mapping_vault_path'

const KEYS: Readonly<Record<keyof MirrorState, string>> = {
  mapping: 'vault_mapping',
  stale: 'vault_stale_folders',
  baselines: 'vault_baselines',
  indexHashes: 'vault_index_hashes',
}

/** The path of the vault; empty if there is none. */
export const getVaultPath = (): string => getAppPref(PATH) ?? ''

/**
 * Sets the vault, or disconnects it with null. The mapping of agents' folders is kept, and so is what both sides had in
 * common: the same vault can come back, also from another place.
 */
export function setVaultPath(path: string | null): void {
  const next = path ?? ''
  if (next !== getVaultPath()) endRestored()
  setAppPref(PATH, next)
}

/** Whether what both sides had in common may be that of another vault, or of an earlier copy. */
export const isElsewhere = (vault: string): boolean => getAppPref(SYNCED) !== vault
export const noteSynced = (vault: string): void => setAppPref(SYNCED, vault)

/** Forgets what both sides had in common. Copies that differ are then a conflict, in which neither is lost. */
const forgetBaselines = (): void => setAppPref(KEYS.baselines, '')

/**
 * Notes that the workspace was restored. Copies in the vault are newer now, and must not replace its files until both
 * are equal again.
 */
export function noteRestored(): void {
  forgetBaselines()
  setAppPref(RESTORED, '1')
}

export const isRestored = (): boolean => getAppPref(RESTORED) === '1'
export const endRestored = (): void => setAppPref(RESTORED, '')

export const getIncludeUserMd = (): boolean => getAppPref(INCLUDE_USER) === '1'
export const keepIncludeUserMd = (on: boolean): void => setAppPref(INCLUDE_USER, on ? '1' : '0')

export const mirroredFiles = (): string[] => [...PROTECTED_FILES, ...(getIncludeUserMd() ? [USER_FILE] : [])]

/** An id that marks the workspace's folder in a vault. It stays the same when the workspace moves. */
export function vaultOwner(): string {
  const known = getAppPref(OWNER)
  if (known) return known
  const owner = randomUUID()
  setAppPref(OWNER, owner)
  return owner
}

export const readMirrorState = (): MirrorState => ({
  mapping: read(KEYS.mapping, []),
  stale: read(KEYS.stale, []),
  baselines: read(KEYS.baselines, {}),
  indexHashes: read(KEYS.indexHashes, {}),
})

/** Notes that a pass has ended, and what it has changed. */
export function keepMirrorState(state: MirrorState | false): void {
  for (const part of Object.keys(KEYS) as (keyof MirrorState)[]) {
    if (state) setAppPref(KEYS[part], JSON.stringify(state[part]))
  }
  setAppPref(LAST_SYNC, new Date().toISOString())
}

export async function getVaultStatus(): Promise<VaultStatus> {
  const path = getVaultPath()
  return {
    path: getAppPref(PATH),
    exists: path !== '' && (await isThere(path)),
    looksLikeVault: path !== '' && (await isThere(join(path, '.obsidian'))),
    includeUserMd: getIncludeUserMd(),
    lastSyncAt: getAppPref(LAST_SYNC),
  }
}

/** Whether something exists. It is asked without blocking, since a vault can lie on a slow drive. */
export const isThere = (path: string): Promise<boolean> =>
  stat(path).then(
    () => true,
    () => false,
  )

function read<Value>(key: string, otherwise: Value): Value {
  try {
    return JSON.parse(getAppPref(key) || 'null') ?? otherwise
  } catch {
    return otherwise
  }
}
