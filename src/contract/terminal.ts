/**
 * Describes how a terminal command is requested, answered and recorded. A run ends as executed,
 * blocked or waiting for approval, and each answer carries an audit id. That id is what a later
 * approval or refusal refers to.
 */
export interface TerminalRequest {
  readonly agentId: string
  readonly workspaceId: string
  readonly command: string
  readonly cwd: string
  /** The application whose permission is checked. */
  readonly terminalBundleId?: string
}

/**
 * Check `outcome` first, since the output and exit code exist only with `executed`.
 */
export type TerminalResult =
  | {
      readonly outcome: 'executed'
      readonly stdout: string
      readonly stderr: string
      readonly exitCode: number
      readonly auditId: string
    }
  | {
      readonly outcome: 'requires_approval'
      readonly verbatimCommand: string
      readonly cwd: string
      readonly explanation: string
      readonly auditId: string
    }
  | { readonly outcome: 'blocked'; readonly reason: string; readonly auditId: string }

/** The fields are named as in the table. */
export interface CommandAuditRow {
  readonly id: string
  readonly agent_id: string
  readonly workspace_id: string
  readonly command: string
  readonly cwd: string
  readonly classification: 'forbidden' | 'dangerous' | 'safe'
  /**
   * The words differ from those in `TerminalResult`: a waiting command is `approval_pending` here,
   * but `requires_approval` there.
   */
  readonly outcome: 'blocked' | 'approval_pending' | 'executed' | 'approved_and_executed' | 'declined'
  readonly approved_by_user: number | null
  readonly exit_code: number | null
  readonly created_at: string
  /** Null if the request has named no application. */
  readonly terminal_bundle_id: string | null
}

/**
 * Callers must keep the request until the user decides, because approving takes all of it again,
 * while the answer repeats only the command and `cwd`.
 */
export interface TerminalRequests {
  'terminal:run': (req: TerminalRequest) => TerminalResult
  'terminal:approve': (req: TerminalRequest, auditId: string) => TerminalResult
  'terminal:decline': (auditId: string) => { success: true }
  'terminal:audit': (workspaceId: string, limit?: number) => CommandAuditRow[]
}
