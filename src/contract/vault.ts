import type { Finding } from './governance.ts'

/** The notes vault into which agent files are mirrored. */
export interface VaultStatus {
  readonly path: string | null
  readonly exists: boolean
  readonly looksLikeVault: boolean
  readonly includeUserMd: boolean
  readonly lastSyncAt: string | null
}

/** The result of a sync with the vault, in numbers of files. */
export interface VaultSyncResult {
  readonly ran: boolean
  readonly toVault: number
  readonly toWorkspace: number
  readonly conflicts: number
  readonly errors: number
  /** Why the first of the files couldn't be copied, as a sentence. */
  readonly problem?: string
  /** Why nothing was synced. */
  readonly reason?: 'no-vault' | 'vault-missing' | 'already-running'
}

export interface VaultRequests {
  'vault:pick': () => string | null
  'vault:getStatus': () => VaultStatus
  'vault:clear': () => void
  'vault:sync': () => VaultSyncResult
  'vault:setIncludeUserMd': (on: boolean) => void
  'vault:listConflicts': () => Finding[]
}
