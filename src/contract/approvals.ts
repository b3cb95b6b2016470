import type { ActionQuestion } from './questions.ts'

/** An entry of the approvals. The fields are named as in its table. */
export interface ApprovalItem {
  readonly id: string
  readonly kind: string
  readonly entity_table: string
  readonly entity_id: string
  readonly session_id: string | null
  readonly summary: string
  /** The agent whose work it is about. */
  readonly agentId?: string
  /**
   * The beginning of what others have handed to a step, as Markdown. It tells runs apart that were started by different
   * mails.
   */
  readonly input?: string
  /** What a step is going to do in a service, if it waits for that. */
  readonly question?: ActionQuestion
  /** What has started the run of a step, such as the subject of a mail. */
  readonly subject?: string
  readonly sender?: string
  /** How often the step was corrected while it waited. An approval only counts for what the user has seen. */
  readonly corrected?: number
  /** 0 if the entry is lost when the application ends, else 1. */
  readonly durable: number
  readonly created_at: string
  /** Whether it still waits for the user. */
  readonly pending: boolean
  /** How it was decided, if it no longer waits. */
  readonly outcome?: string
  readonly sessionScoped?: true
  readonly createdAt?: string
}

/** The skills that were found for one wish of the user. The fields are named as in the table. */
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
  /** An entry was added or decided. For steps of workflows, `task:changed` says that. */
  'approvals:changed': () => void
}
