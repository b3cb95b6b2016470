/** One entry of the approvals inbox, as its table holds it. */
export interface ApprovalItem {
  readonly id: string
  readonly kind: string
  readonly entity_table: string
  readonly entity_id: string
  readonly session_id: string | null
  readonly summary: string
  /** Whose work it is about. */
  readonly agentId?: string
  /** How that begins, as Markdown, which others have handed to a step: one mail of many may have started its run. */
  readonly input?: string
  /** What a step is about to do in a service, where it has come to that. */
  readonly question?: string
  /** What has started the run of a step, where its input doesn't tell: the subject of a mail, say. */
  readonly subject?: string
  /** Of a step: how often it was corrected since it waits. An approval counts for what was shown. */
  readonly corrected?: number
  /** 0 for an entry that ends with the process, else 1. */
  readonly durable: number
  readonly created_at: string
  /** Whether it still waits for the user. */
  readonly pending: boolean
  /** Of one that no longer waits: how it was decided, as its own record has it. */
  readonly outcome?: string
  readonly sessionScoped?: true
  readonly createdAt?: string
}

/** The skills found for one wish of the user, as the table holds them. */
export interface SkillAcquisitionSet {
  readonly id: string
  readonly session_id: string | null
  readonly query: string
  readonly agent_name: string | null
  readonly candidates_json: string
  readonly triage_json: string
  readonly dismissed_at: string | null
  readonly created_at: string
}

export interface ApprovalsRequests {
  'approvals:list': (pendingOnly?: boolean) => ApprovalItem[]
  'approvals:pendingCount': () => number
  'approvals:getAcquisitionSet': (id: string) => SkillAcquisitionSet | null
  'approvals:dismissAcquisition': (id: string, reason?: string) => { ok: true }
}

export interface ApprovalsPushes {
  /** Something has come, or has been settled. Steps of workflows are told of as tasks. */
  'approvals:changed': () => void
}
