export interface SkillSearchResult {
  readonly id: string
  readonly slug: string
  readonly name: string
  readonly source: string
  readonly installs: number | null
}

export interface SkillFile {
  /** Relative to the skill's folder, with "/" between folders. */
  readonly path: string
  /** Bytes where they are no text, as in a picture. */
  readonly contents: string | Uint8Array
}

export interface SkillDetail {
  readonly id: string
  readonly slug: string
  readonly source: string
  readonly files: readonly SkillFile[]
  /** What belongs to the skill and isn't among its files, as a sentence. */
  readonly missing?: string
  readonly hash: string
  readonly fetchedVia: string
  readonly pinnedCommit: string | null
  readonly catalogHashComparison: string
}

/** One safety review, as the catalogue reports it. */
export interface SkillAudit {
  readonly provider: string
  /** "pass", "warn" or another word; "unreadable" stands for reviews that the catalogue didn't give. */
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
  readonly missing?: string
  readonly duplicate: boolean
  readonly enables: string
}

/** How well what was found covers what was asked for. */
export interface AcquisitionTriage {
  readonly route: 'track-a' | 'both' | 'track-b'
  readonly coverageScore: number
  readonly reason: string
  /** Why there may be more than was found, as a sentence. */
  readonly problem?: string
}

/** What the search for a missing skill has come to. */
export interface SkillAcquisitionResult {
  readonly query: string
  readonly agentName: string | null
  readonly candidates: readonly AcquisitionCandidate[]
  readonly triage: AcquisitionTriage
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
  /** Without a commit, as the skill is now. */
  'skills:install': (agentId: string, sourceName: string, id: string, atCommit?: string) => InstalledSkill
  'skills:uninstall': (
    agentId: string,
    skillId: string,
  ) => { removed: true; dir: string } | { removed: false }
  'skills:list': (agentId?: string) => InstalledSkill[]
  /** While there is no catalogue: the folder for the user's own skills and what belongs into it, as sentences. */
  'skills:whereTheyLie': () => string | null
  'skills:readFile': (agentId: string, skillId: string, relPath: string) => string
}
