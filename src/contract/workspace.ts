import type { Dismissed, OkResult } from './results.ts'
import type { ShortText } from './texts.ts'

/** The id of the workspace in each database, whatever its folder. Channels that want a workspace id get this one. */
export const DEFAULT_WS_ID = 'ws-default'

export interface Workspace {
  readonly id: string
  readonly name: string
  readonly path: string
  readonly createdAt: string
  readonly updatedAt: string
}

export interface WorkspaceConfig {
  readonly workspaceId: string
  readonly workspaceName: ShortText
  readonly workspacePath: string
  readonly theme: string
  readonly defaultProviderId: string | null
  readonly defaultModel: ShortText | null
  readonly createdAt: string
  readonly updatedAt: string
}

/** Absent fields keep their value. Null clears the default provider and model. */
export type WorkspaceConfigPatch = Partial<
  Pick<WorkspaceConfig, 'workspaceName' | 'theme' | 'defaultProviderId' | 'defaultModel'>
>

/** One stored result of a task. */
export interface ArtifactSummary {
  readonly filename: string
  readonly filePath: string
  readonly agentName: string
  readonly agentId?: string
  readonly taskText: string
  readonly createdAt: string
  readonly sizeBytes: number
  readonly taskId: string
}

/** A result that can also be a picture, a sound or a video. */
export interface ScopedArtifactSummary extends ArtifactSummary {
  readonly isImage: boolean
  readonly isAudio: boolean
  readonly isVideo: boolean
}

export interface WorkspaceStats {
  readonly artifactCount: number
  readonly artifactBytes: number
  readonly logCount: number
  readonly logBytes: number
}

export interface SessionLogEntry {
  readonly filename: string
  readonly filePath: string
  /** In the form YYYY-MM-DD. */
  readonly date: string
  readonly sizeBytes: number
}

/** A size as text. All pages and messages write it like this. */
export function fmtBytes(bytes: number): string {
  const [kb, mb, gb] = [1024, 1024 ** 2, 1024 ** 3]
  if (bytes > gb) return `${(bytes / gb).toFixed(2)} GB`
  if (bytes > mb) return `${(bytes / mb).toFixed(1)} MB`
  return `${Math.round(bytes / kb)} KB`
}

/** The progress of a backup, a restore or a move. */
export interface WorkspaceProgress {
  readonly phase: 'scanning' | 'archiving' | 'verifying' | 'backup' | 'copy' | 'verify' | 'switch'
  readonly current: number
  /** 0 as long as it isn't known. */
  readonly total: number
  readonly message: string
}

/** What a backup archive says about itself. */
export interface BackupManifest {
  readonly appVersion: string
  readonly schemaMarker: string
  readonly originalWorkspacePath: string
  readonly timestamp: string
  readonly fileCount: number
  readonly totalUncompressedBytes: number
  readonly checksum: string
}

export type BackupResult = OkResult<{
  destPath: string
  archiveSizeBytes: number
  manifest: BackupManifest
}>

export type RestorePreview = OkResult<{ archivePath: string; manifest: BackupManifest }>

export type RestoreResult = OkResult<
  { manifest: BackupManifest; implicitBackupPath: string },
  { manifest?: BackupManifest; implicitBackupPath?: string }
>

/** A restored workspace that the next start will open. Everything that is done until then is lost. */
export interface RestoredWorkspace {
  readonly safetyBackup: string
}

export interface DiagnosticResult {
  readonly ok: boolean
  readonly label: string
  readonly detail: string
  readonly severity: 'ok' | 'warn' | 'error'
}

export interface DiagnosticsReport {
  readonly ranAt: string
  readonly results: readonly DiagnosticResult[]
  readonly deletedArtifacts: { readonly count: number; readonly bytes: number }
}

export type MigrationPick =
  | { readonly canceled: false; readonly newPath: string; readonly basePath: string }
  | { readonly canceled: true }

interface MigrationEstimate {
  readonly warnings: readonly string[]
  readonly currentPath: string
  readonly newPath: string
  readonly estimatedBytes: number
}

export type MigrationPreFlight = OkResult<MigrationEstimate, MigrationEstimate>

export type MigrationResult = OkResult<
  { newPath: string; oldPath: string; preMigrationBackupPath: string },
  { preMigrationBackupPath?: string }
>

/** One workspace of this computer, as the registry file in the home folder names it. */
export interface WorkspaceRegistryEntry {
  readonly id: string
  readonly name: string
  readonly root: string
  readonly created_at: string
  readonly last_opened_at: string | null
}

/** What a workspace has in it. It is counted without opening the workspace. */
export interface WorkspaceInventory {
  readonly dbExists: boolean
  readonly agents: number
  readonly conversations: number
  readonly messages: number
  readonly curricula: number
  readonly installedSkills: number
  readonly artifactFiles: number
}

export interface WorkspaceRequests {
  'workspace:get': () => Workspace | null
  'workspace:getConfig': () => WorkspaceConfig | null
  'workspace:updateConfig': (patch: WorkspaceConfigPatch) => WorkspaceConfig | null

  'workspace:listArtifacts': (limit?: number) => ArtifactSummary[]
  'workspace:listArtifactsScoped': (projectId: string | null, limit?: number) => ScopedArtifactSummary[]
  'workspace:listAllArtifacts': (limit?: number) => ScopedArtifactSummary[]
  'workspace:readArtifact': (filePath: string) => string
  /** The content of a picture's file. */
  'workspace:readPicture': (filePath: string) => Uint8Array
  'workspace:getStats': () => WorkspaceStats
  'workspace:openInFinder': (filePath: string) => boolean
  'workspace:listLogs': () => SessionLogEntry[]
  'workspace:readLog': (filePath: string) => string
  'workspace:openFolder': () => true
  'workspace:backupStart': () => BackupResult | Dismissed
  'workspace:restorePreview': () => RestorePreview | Dismissed
  'workspace:restoreExecute': (archivePath: string) => RestoreResult
  /** The restored workspace that waits for a restart; null if there is none. */
  'workspace:getRestored': () => RestoredWorkspace | null
  'workspace:diagnostics': () => DiagnosticsReport
  'workspace:emptyDeletedArtifacts': () => OkResult<{ count: number }>
  'workspace:migratePick': () => MigrationPick
  'workspace:migratePreFlight': (newPath: string) => MigrationPreFlight
  'workspace:migrateExecute': (newPath: string) => MigrationResult
  'workspace:migrateCleanup': (oldPath: string) => OkResult
  /** The folder in which the workspace was before it was moved; null if that is gone or was opened again. */
  'workspace:formerFolder': () => string | null

  'wsreg:list': () => {
    activeRoot: string
    workspaces: readonly WorkspaceRegistryEntry[]
  }
  'wsreg:create': (parentDir: string, name: ShortText) => OkResult<{ entry: WorkspaceRegistryEntry }>
  'wsreg:adopt': (root: string, name?: ShortText) => OkResult<{ entry: WorkspaceRegistryEntry }>
  'wsreg:pickDirectory': () => string | null
  'wsreg:inventory': (id: string) => {
    entry: WorkspaceRegistryEntry
    inventory: WorkspaceInventory
  } | null
  'wsreg:switch': (id: string) => OkResult<{ relaunching: true }>
  'wsreg:remove': (id: string) => OkResult<{ filesLeftAt: string }>
  'wsreg:destroyFiles': (id: string, confirmName: ShortText) => OkResult<{ deletedRoot: string }>
}

export interface WorkspacePushes {
  'workspace:backupProgress': (progress: WorkspaceProgress) => void
  'workspace:restoreProgress': (progress: WorkspaceProgress) => void
  'workspace:restored': (restored: RestoredWorkspace) => void
  'workspace:migrateProgress': (progress: WorkspaceProgress) => void
}
