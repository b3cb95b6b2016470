/** The source of the skills that the HR agent writes when an agent has learnt something. */
export const GRADUATION = 'authored-on-graduation'

/** Whose work a skill is, down to its name. Those of a catalogue are nobody's. */
export const workOfSkill = ({ sourceName, agentId }: Pick<InstalledSkill, 'sourceName' | 'agentId'>) =>
  sourceName === GRADUATION ? agentId : undefined

export interface SkillSearchResult {
  readonly id: string
  readonly slug: string
  readonly name: string
  readonly source: string
  readonly installs: number | null
}

export interface SkillFile {
  /** The path in the skill's folder, with "/" between folders. */
  readonly path: string
  /** The file's text, or its bytes if it isn't text. */
  readonly contents: string | Uint8Array
}

export interface SkillDetail {
  readonly id: string
  readonly slug: string
  readonly source: string
  readonly files: readonly SkillFile[]
  /** Says what belongs to the skill and isn't among its files. */
  readonly missing?: string
  readonly hash: string
  readonly fetchedVia: string
  readonly pinnedCommit: string | null
  readonly catalogHashComparison: string
}

/** One safety review, as the catalogue reports it. */
export interface SkillAudit {
  readonly provider: string
  /** "pass", "warn" or another word. "unreadable" means that the catalogue didn't give any reviews. */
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

/** How well the skills that were found fit the query. */
export interface AcquisitionTriage {
  readonly route: 'track-a' | 'both' | 'track-b'
  readonly coverageScore: number
  readonly reason: string
  /** Why there may be more skills than these, as a sentence. */
  readonly problem?: string
}

/** The result of a search for a missing skill. */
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
  /** Without `atCommit`, the present state of the skill is installed. */
  'skills:install': (agentId: string, sourceName: string, id: string, atCommit?: string) => InstalledSkill
  'skills:uninstall': (
    agentId: string,
    skillId: string,
  ) => { removed: true; dir: string } | { removed: false }
  'skills:list': (agentId?: string) => InstalledSkill[]
  /** Says where to put the user's own skills, as long as there is no public catalogue. Null if there is one. */
  'skills:whereTheyLie': () => string | null
  'skills:readFile': (agentId: string, skillId: string, relPath: string) => string
}
