export interface SkillSearchResult {
  readonly id: string
  readonly slug: string
  readonly name: string
  readonly source: string
  readonly installs: number | null
}

export interface SkillDetail {
  readonly id: string
  readonly slug: string
  readonly source: string
  readonly files: readonly { readonly path: string; readonly contents: string }[]
  readonly hash: string
  readonly fetchedVia: string
  readonly pinnedCommit: string | null
  readonly catalogHashComparison: string
}

/** One safety review, as the catalogue reports it. */
export interface SkillAudit {
  readonly provider: string
  /** "pass", "warn" or another word. */
  readonly status: string
  readonly summary?: string | null
  readonly riskLevel?: string | null
  readonly auditedAt?: string | null
}

export interface InstalledSkill {
  readonly id: string
  readonly agentId: string
  readonly skillId: string
  readonly sourceName: string
  readonly skillSource: string
  readonly slug: string
  readonly hash: string
  readonly installDir: string
  readonly auditSnapshot: readonly SkillAudit[]
  readonly installedAt: string
  readonly pinnedCommit: string | null
  readonly catalogHashComparison: string
}

export interface AcquisitionCandidate extends SkillSearchResult {
  readonly sourceName: string
  readonly filesHash: string
  readonly instructionSummary: string
  readonly audits: readonly SkillAudit[]
  readonly pinnedCommit: string | null
  readonly catalogHashComparison: string
  readonly fileCount: number
  readonly duplicate: boolean
  readonly enables: string
}

/** What the search for a missing skill has come to. */
export interface SkillAcquisitionResult {
  readonly query: string
  readonly agentName: string | null
  readonly candidates: readonly AcquisitionCandidate[]
  readonly triage: {
    readonly route: 'track-a' | 'both' | 'track-b'
    readonly coverageScore: number
    readonly reason: string
  }
  readonly proposedCurricula: readonly { readonly id: string; readonly domain: string }[]
  readonly failedModuleRuns: readonly { readonly id: string; readonly status: string }[]
  readonly acquisitionSetId: string | null
  readonly announcement: string
}

export interface SkillsRequests {
  'skills:search': (query: string, limit?: number) => (SkillSearchResult & { sourceName: string })[]
  'skills:detail': (
    sourceName: string,
    id: string,
    atCommit?: string,
  ) => { detail: SkillDetail; audits: SkillAudit[] }
  'skills:install': (agentId: string, sourceName: string, id: string) => InstalledSkill
  'skills:uninstall': (
    agentId: string,
    skillId: string,
  ) => { removed: true; dir: string } | { removed: false }
  'skills:list': (agentId?: string) => InstalledSkill[]
  'skills:readFile': (agentId: string, skillId: string, relPath: string) => string
}
