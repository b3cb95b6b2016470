import { randomUUID } from 'node:crypto'
import type { ControlAuditRow, ControlOutcome, ControlRequest } from '../../../contract/index.ts'
import { DEFAULT_PORT } from '../../frame/debugging/index.ts'
import { ExplainedError, forUser } from '../../frame/errors/index.ts'
import { table, value } from '../../frame/storage/index.ts'
import { doWork } from '../../frame/work/index.ts'
import { getAgent } from '../../records/agents/index.ts'
import { type ComputerUseDecision, checkComputerUseDispatch } from '../../records/governance/index.ts'
import { broadcastChiefState, setOverlayState } from '../../speech/voice/index.ts'
import { LOOKING, runAction } from './actions.ts'
import { endWithEscape } from './escape.ts'

const audit = table<ControlAuditRow>('control_audit_log', {
  id: value(),
  agent_id: value(),
  workspace_id: value(),
  target: value(),
  action_type: value(),
  params: value(),
  outcome: value(),
  approved_by_user: value(),
  result: value(),
  created_at: value(),
  measured_frontmost: value(),
  measured_key_window: value(),
  verify_outcome: value(),
  verify_latency_ms: value(),
})

/** Carries out a single action of an agent, keeps it for the user's approval, or refuses it. */
export async function executeControlAction(request: ControlRequest, port?: number): Promise<ControlOutcome> {
  const { actionType, target, params } = request
  const { decision, reason } = checkPermission(request)
  if (decision === 'block') return { outcome: 'blocked', reason, auditId: record(request, 'blocked') }
  if (decision === 'gate') {
    return {
      outcome: 'requires_approval',
      verbatimAction: `${actionType} on ${target} with params: ${JSON.stringify(params)}`,
      explanation: `This action (${actionType}) on '${target}' requires explicit user approval.`,
      auditId: record(request, 'approval_pending'),
    }
  }
  const ending = await run(request, port)
  if ('data' in ending) {
    return { outcome: 'executed', ...ending, auditId: record(request, 'executed', ending.data) }
  }
  return {
    outcome: 'blocked',
    reason: `Execution failed: ${ending.failure}`,
    auditId: record(request, `error:${ending.failure.slice(0, 80)}`),
  }
}

function checkPermission({ actionType, target, agentId, workspaceId }: ControlRequest): ComputerUseDecision {
  const permission = checkComputerUseDispatch(workspaceId, agentId, target)
  if (permission.accessLevel !== 'read' || LOOKING.includes(actionType)) return permission
  return {
    decision: 'block',
    reason: `With 'read' access to '${target}', an agent only looks. Grant 'full' access in Settings → Agents → Edit → Apps to allow this.`,
  }
}

function record(request: ControlRequest, outcome: string, data?: unknown): string {
  const id = randomUUID()
  audit.insert({
    id,
    agent_id: request.agentId,
    workspace_id: request.workspaceId,
    target: request.target,
    action_type: request.actionType,
    params: JSON.stringify(request.params),
    outcome,
    result: data === undefined ? null : JSON.stringify(data),
    created_at: new Date().toISOString(),
  })
  return id
}

type Ending = { readonly data: unknown } | { readonly failure: string }

async function run(request: ControlRequest, port = DEFAULT_PORT): Promise<Ending> {
  const { actionType, target, agentId } = request
  const halt = new AbortController()
  const free = endWithEscape(() => halt.abort(new ExplainedError('You ended this with Escape.')))
  setOverlayState('acting')
  broadcastChiefState('acting', { intensity: 0.8, context: 'computer-use' })
  try {
    const name = `“${actionType}” in ${target} (${getAgent(agentId)?.name ?? agentId})`
    const data = await doWork({ name }, cancelled =>
      runAction(request, port, AbortSignal.any([halt.signal, cancelled])),
    )
    return { data: data ?? null }
  } catch (error) {
    return { failure: forUser(error, `control action ${actionType}`) }
  } finally {
    free()
    setOverlayState('idle')
    broadcastChiefState('idle')
  }
}

/** Carries out an approved action once, as it was stored. The approval is noted before the action begins. */
export async function executeApprovedControlAction(auditId: string, port?: number): Promise<ControlOutcome> {
  const row = audit.get(auditId)
  if (row?.outcome !== 'approval_pending') {
    const reason = 'This action doesn’t wait for approval, so nothing was done.'
    return { outcome: 'blocked', reason, auditId }
  }
  const { action_type: actionType, target, agent_id: agentId, workspace_id: workspaceId } = row
  const request = { actionType, target, agentId, workspaceId, params: JSON.parse(row.params) }
  // The agent may have lost its access while the action waited.
  const { decision, reason } = checkPermission(request)
  if (decision === 'block') {
    const waits = 'Nothing was done, and the action still waits for approval.'
    return { outcome: 'blocked', reason: `${reason} ${waits}`, auditId }
  }
  audit.update(auditId, { outcome: 'approved_and_executed', approved_by_user: 1 })
  const ending = await run(request, port)
  if ('data' in ending) {
    audit.update(auditId, { result: JSON.stringify(ending.data) })
    return { outcome: 'executed', ...ending, auditId }
  }
  audit.update(auditId, { outcome: 'declined', approved_by_user: 0 })
  return { outcome: 'blocked', reason: `Approved execution failed: ${ending.failure}`, auditId }
}

export function declineControlAction(auditId: string): void {
  if (audit.get(auditId)?.outcome !== 'approval_pending') return
  audit.update(auditId, { outcome: 'declined', approved_by_user: 0 })
}

export const listControlAudit = (workspaceId: string, limit = 50): ControlAuditRow[] =>
  audit.where({ workspace_id: workspaceId }, 'ORDER BY created_at DESC, rowid DESC LIMIT ?', [limit])
