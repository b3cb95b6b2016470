import type { OkResult } from './results.ts'
import type { ShortText } from './texts.ts'

export interface MemoryEntry {
  readonly id: string
  readonly workspaceId: string
  readonly key: string
  /** The value as JSON text. */
  readonly value: string
  readonly valueType: 'number' | 'boolean' | 'object' | 'string'
  /** "global" if every agent can see the entry. */
  readonly scope: string
  readonly agentId: string | null
  readonly tags: readonly string[]
  readonly createdAt: string
  readonly updatedAt: string
}

export interface MemoryInput {
  readonly workspaceId: string
  readonly key: ShortText
  /** Any JSON value. */
  readonly value: unknown
  readonly scope: string
  readonly agentId?: string | null
  readonly tags?: readonly string[]
}

/** To whom notes belong: to everybody, to an agent, to one of the user's own projects, or to a project of a client. */
export type MemoryScope =
  | { readonly type: 'default' }
  | { readonly type: 'agent-self'; readonly agentId: string }
  | { readonly type: 'personal'; readonly projectId: string }
  | { readonly type: 'client'; readonly clientId: string; readonly projectId: string }

export interface VaultNoteSummary {
  readonly id: string
  readonly filePath: string
  readonly title: string
  readonly agentName: string
  /** Absent if the note isn't about an agent's work. */
  readonly agentId?: string
  readonly tags: readonly string[]
  readonly createdAt: string
  readonly sizeBytes: number
  /** The first 200 characters of the text. */
  readonly preview: string
}

/**
 * The paths of the notes with every word of a query. If there are none, `isNear` is set, and these have some of the
 * words, the best match first.
 */
export interface FoundNotes {
  readonly paths: readonly string[]
  readonly isNear: boolean
}

/** A note in a list with notes of all scopes. Its id is unique there. */
export interface NoteSummary extends Omit<VaultNoteSummary, 'preview'> {
  readonly projectId: string | null
}

export interface RecallHit {
  readonly filePath: string
  readonly title: string
  readonly agentName: string
  readonly agentId?: string
  readonly relevantExcerpt: string
  readonly score: number
}

export interface MemoryStats {
  readonly vaultCount: number
  readonly stagingCount: number
  readonly archiveCount: number
  readonly totalBytes: number
  readonly vaultDir: string
  readonly memoryDir: string
  /** Why the last result couldn't become a note, as a sentence. */
  readonly failure?: string
  /** Why the last result couldn't even be kept for one, as a sentence. */
  readonly loss?: string
}

export interface MemoryManagerConfig {
  readonly agentName: ShortText
  /** "concise", "narrative" or "analytical". */
  readonly personality: string
  readonly memoryPolicy: string
  readonly onboardingComplete: boolean
}

export interface MemoryRequests {
  'memory:set': (input: MemoryInput) => MemoryEntry
  'memory:get': (
    workspaceId: string,
    key: ShortText,
    scope?: string,
    agentId?: string | null,
  ) => MemoryEntry | null
  'memory:list': (workspaceId: string, agentId?: string | null) => MemoryEntry[]
  'memory:delete': (id: string) => boolean
  'memory:getContext': (workspaceId: string, agentId?: string | null) => Readonly<Record<string, unknown>>

  'memory:listVault': (limit?: number, scope?: MemoryScope) => VaultNoteSummary[]
  'memory:listNotes': () => NoteSummary[]
  'memory:findNotes': (query: ShortText) => FoundNotes
  'memory:readNote': (filePath: string) => string
  'memory:deleteNote': (filePath: string) => OkResult
  'memory:recall': (query: string, max?: number, scope?: MemoryScope) => RecallHit[]
  'memory:getStats': () => MemoryStats
  'memory:writeManual': (payload: {
    text: string
    agentName?: ShortText
    projectId?: string | null
  }) => OkResult<{ filePath: string }>
  'memory:writeRevision': (payload: {
    taskId: string
    agentName: ShortText
    taskText: string
    revision: string
    projectId?: string | null
  }) => OkResult<{ filePath: string }>
  'memory:openFolder': () => true

  'memoryManager:getConfig': () => MemoryManagerConfig | null
  'memoryManager:saveConfig': (config: Partial<MemoryManagerConfig>) => OkResult
}
