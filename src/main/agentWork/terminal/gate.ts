/*
 * Decides whether an agent's command runs at once, waits for the user or is refused, and keeps an
 * audit row of it. A waiting command exists only as its row: the id goes back to the caller, and
 * approving or declining starts from that id. Such a row leaves 'approval_pending' once, to be
 * either executed or declined, and every later attempt is turned away because of its outcome.
 * Class and permission are checked on arrival, before the question and again after it.
 */
import { randomUUID } from 'node:crypto'
import type { CommandAuditRow, TerminalRequest, TerminalResult } from '../../../contract/index.ts'
import { table, value } from '../../frame/storage/index.ts'
import { clip } from '../../frame/text/index.ts'
import { doWork } from '../../frame/work/index.ts'
import { getAgent } from '../../records/agents/index.ts'
import { type ComputerUseDecision, checkComputerUseDispatch } from '../../records/governance/index.ts'
import { type CommandClass, classifyCommand, privilegedWordIn } from './classify.ts'
import { explainDanger } from './dangers.ts'
import { isAllowedByUser, isTooLongToAsk } from './question.ts'
import { hasOwnPrograms, WITHOUT_PROGRAMS_OF_GIT } from './repository.ts'
import { type CommandEnd, runCommand } from './runCommand.ts'

/**
 * Stands in when a request names no app. The row then keeps null, and the default is applied again
 * when the row is checked.
 */
const DEFAULT_TERMINAL_BUNDLE_ID = 'com.apple.Terminal'

const audit = table<CommandAuditRow>('command_audit_log', {
  id: value(),
  agent_id: value(),
  workspace_id: value(),
  command: value(),
  cwd: value(),
  classification: value(),
  outcome: value(),
  approved_by_user: value(),
  exit_code: value(),
  created_at: value(),
  terminal_bundle_id: value(),
})

/** Runs a command of an agent, keeps it for the user's approval, or refuses it. */
export async function runTerminalCommand(request: TerminalRequest): Promise<TerminalResult> {
  const { agentId, command, cwd, terminalBundleId = DEFAULT_TERMINAL_BUNDLE_ID } = request
  const classification = classifyCommand(command)
  const note = (outcome: CommandAuditRow['outcome'], exitCode: number | null = null) =>
    record(request, classification, outcome, exitCode)
  // Each call also writes a row, so it may only be used where the function returns.
  const block = (reason: string): TerminalResult => ({ outcome: 'blocked', reason, auditId: note('blocked') })

  // Comes before the permission, so no access level can let such a command through.
  if (classification === 'forbidden') return block(privileged(command))
  const { decision, reason } = checkPermission(request, classification)
  if (decision === 'block') return block(reason)
  // The folder is only examined for safe lines with "git" as a word of its own: "cat .git/HEAD"
  // counts, "cat digits" doesn't. Dangerous lines wait in any case.
  const isOfRepository = classification === 'safe' && /\bgit\b/i.test(command) && (await hasOwnPrograms(cwd))
  if (classification === 'dangerous' || decision === 'gate' || isOfRepository) {
    // The most telling reason wins: a dangerous command is explained by its danger even if the
    // agent's settings ask for approval anyway.
    const explanation =
      classification === 'dangerous'
        ? explainDanger(command)
        : isOfRepository
          ? 'The repository in this folder names programs of its own, which git may start. Approve it only if you trust where the folder comes from.'
          : `Approval required per agent permission settings for '${terminalBundleId}'.`
    const auditId = note('approval_pending')
    return { outcome: 'requires_approval', verbatimCommand: command, cwd, explanation, auditId }
  }
  // Nobody was asked about this run, so git gets the environment that keeps a repository's
  // programs out. Approved commands run without it.
  const end = await run(agentId, command, cwd, WITHOUT_PROGRAMS_OF_GIT)
  // The row is written after the end, when the exit code is known.
  return { outcome: 'executed', ...end, auditId: note('executed', end.exitCode) }
}

function checkPermission(
  {
    agentId,
    workspaceId,
    terminalBundleId = DEFAULT_TERMINAL_BUNDLE_ID,
  }: Pick<TerminalRequest, 'agentId' | 'workspaceId' | 'terminalBundleId'>,
  classification: CommandClass,
): ComputerUseDecision {
  const permission = checkComputerUseDispatch(workspaceId, agentId, terminalBundleId)
  const { accessLevel } = permission
  // For safe commands the stored permission decides alone, and it can still block or gate. Under
  // 'read' or 'partial' anything else is blocked, so "make all" never gets as far as a question.
  if (classification === 'safe' || (accessLevel !== 'read' && accessLevel !== 'partial')) return permission
  return {
    decision: 'block',
    reason: `Agent has '${accessLevel}' terminal access (safe read-only commands only). This command is classified as '${classification}'. Grant 'full' terminal access in Settings → Agents → Edit → Apps to allow this command type.`,
  }
}

/**
 * Names the privileged word wherever it stands: "cd /; sudo ls" gives 'sudo'. If none is found in
 * plain letters, the first word of the line is named.
 */
const privileged = (command: string) =>
  `Constitutional prohibition (Guarantee #9): agents may never execute privileged commands. '${privilegedWordIn(command) ?? command.split(/\s/, 1)[0]}' is permanently blocked.\n\nYou may run this command yourself:\n  ${command}`

/** Why a line may never run, even if the user types it; null if it may. */
export const whyForbidden = (line: string): string | null =>
  classifyCommand(line) === 'forbidden' ? privileged(line) : null

function record(
  { agentId, workspaceId, command, cwd, terminalBundleId }: TerminalRequest,
  classification: CommandClass,
  outcome: CommandAuditRow['outcome'],
  exitCode: number | null,
): string {
  const id = randomUUID()
  audit.insert({
    id,
    agent_id: agentId,
    workspace_id: workspaceId,
    command,
    cwd,
    classification,
    outcome,
    exit_code: exitCode,
    created_at: new Date().toISOString(),
    terminal_bundle_id: terminalBundleId ?? null,
  })
  return id
}

/**
 * Registers the run as work under a short name, and hands on its signal so that cancelling the
 * work reaches the command. If the agent isn't found, its id serves as the name.
 */
const run = (agentId: string, command: string, cwd: string, env?: NodeJS.ProcessEnv): Promise<CommandEnd> =>
  doWork({ name: `“${clip(command, 60)}” (${getAgent(agentId)?.name ?? agentId})` }, cancelled =>
    runCommand(command, cwd, cancelled, { env }),
  )

/**
 * One question at a time for the whole app. Nothing is awaited between testing and setting it, so
 * two calls can't both get past.
 */
let isAsking = false

/**
 * Asks the user about a command that waits, and runs it once, as it was stored. The approval is noted before it begins.
 * The question is a dialog of the system, since any script in a page could answer one there.
 */
export async function askAndExecute(auditId: string): Promise<TerminalResult> {
  const block = (reason: string): TerminalResult => ({ outcome: 'blocked', reason, auditId })
  if (isAsking) return block('Another command waits for your answer. Decide about it first.')
  const asked = audit.get(auditId)
  // Checked before asking, so the user isn't questioned about a command that couldn't run anyway.
  const refusal = whyNotNow(asked)
  if (!asked || refusal) return block(refusal)
  // The row is left as it is, so the command goes on waiting.
  if (isTooLongToAsk(asked.command)) {
    return block('This command is too long to be shown to you whole, so nothing was run. Run it yourself.')
  }
  isAsking = true
  // Reset even if the dialog fails, since otherwise every later command would be turned away.
  const isAllowed = await isAllowedByUser(asked).finally(() => {
    isAsking = false
  })
  if (!isAllowed) {
    declineCommand(auditId)
    return block('You declined this command, and nothing was run.')
  }
  return executeApprovedCommand(auditId)
}

async function executeApprovedCommand(auditId: string): Promise<TerminalResult> {
  // Checks again, since much may have changed while the question was open.
  const row = audit.get(auditId)
  const refusal = whyNotNow(row)
  if (!row || refusal) return { outcome: 'blocked', reason: refusal, auditId }
  // Follows the check without an await, so a second approval finds the outcome changed. If the app
  // stops during the run, the row shows the approval with no exit code.
  audit.update(auditId, { outcome: 'approved_and_executed', approved_by_user: 1 })
  // Command and folder come from the row, never from whoever approves.
  const end = await run(row.agent_id, row.command, row.cwd)
  audit.update(auditId, { exit_code: end.exitCode })
  return { outcome: 'executed', ...end, auditId }
}

/**
 * Why a waiting command can't run now; empty if it can. The agent may have lost its access while the command waited.
 */
function whyNotNow(row: CommandAuditRow | null): string {
  // Also true for an id without a row.
  if (row?.outcome !== 'approval_pending')
    return 'This command doesn’t wait for approval, so nothing was run.'
  const classification = classifyCommand(row.command)
  if (classification === 'forbidden') return privileged(row.command)
  const { agent_id: agentId, workspace_id: workspaceId, terminal_bundle_id } = row
  // Null becomes undefined because only undefined brings in the default app.
  const asked = { agentId, workspaceId, terminalBundleId: terminal_bundle_id ?? undefined }
  const { decision, reason } = checkPermission(asked, classification)
  // A decision to gate is no obstacle here, since approval is just what is being given.
  return decision === 'block' ? `${reason} Nothing was run, and the command still waits for approval.` : ''
}

/**
 * Does nothing unless the command still waits, so the record of a run can't be overwritten.
 */
export function declineCommand(auditId: string): void {
  if (audit.get(auditId)?.outcome !== 'approval_pending') return
  audit.update(auditId, { outcome: 'declined', approved_by_user: 0 })
}

/**
 * Times are ISO texts in UTC, which sort by age. Rows of the same millisecond are ordered by when
 * they were inserted.
 */
export const listCommandAudit = (workspaceId: string, limit = 100): CommandAuditRow[] =>
  audit.where({ workspace_id: workspaceId }, 'ORDER BY created_at DESC, rowid DESC LIMIT ?', [limit])
