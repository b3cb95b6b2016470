import type { AccessLevel } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { getChiefConfig, getComputerUseEnabled, isComputerUseRefused } from '../../frame/settings/index.ts'
import { getAgent } from '../agents/index.ts'
import { isConstitutionallyBannedTarget } from './bannedTargets.ts'

export interface ComputerUseDecision {
  readonly decision: 'auto' | 'gate' | 'block'
  /** A sentence for the user. */
  readonly reason: string
  /** How far the agent's own permissions go. This and the next are only set if those have decided. */
  readonly accessLevel?: AccessLevel
  readonly requiresApproval?: boolean
}

const DISABLED = 'Computer use is disabled. Turn on Settings → Governance → COMPUTER USE, then ask again.'

/**
 * Fails if the user has switched computer use off. The chief lists and presses single controls without that switch, but
 * not against it: it says that the chief controls applications.
 */
export function expectAppsOpen(): void {
  if (isComputerUseRefused()) throw new ExplainedError(DISABLED)
}

/**
 * Whether an agent may drive an application (by its id) or a web host with pointer and keyboard. Takes the workspace
 * as the other permission check does; agents and the switch don't depend on it.
 */
export function checkComputerUseDispatch(
  _workspaceId: string,
  agentId: string,
  target: string,
): ComputerUseDecision {
  if (isConstitutionallyBannedTarget(target)) {
    return block(
      `Constitutional prohibition: '${target}' is in the financial/banking/password-manager exclusion list. Agents may never computer-use control this target.`,
    )
  }
  if (!getComputerUseEnabled()) {
    return block(DISABLED)
  }
  if (isChief(agentId)) {
    const reason = `Computer use is enabled; Chief acts on direct user instructions for '${target}'.`
    return { decision: 'auto', reason }
  }
  const agent = getAgent(agentId)
  if (!agent) return block(`Agent '${agentId}' not found.`)

  const permission = agent.appPermissions.find(app => app.bundleId === target || app.appId === target)
  if (!permission || permission.accessLevel === 'none') {
    return block(
      `Agent '${agent.name}' has no permission to control '${target}'. Grant access in Settings → Agents → Edit → Apps.`,
    )
  }
  const { accessLevel, requiresApproval } = permission
  return {
    decision: requiresApproval ? 'gate' : 'auto',
    reason: `Permitted: agent '${agent.name}' has ${accessLevel} access to '${target}'.`,
    accessLevel,
    requiresApproval,
  }
}

const block = (reason: string): ComputerUseDecision => ({ decision: 'block', reason })

/** Whether an agent is the chief. If the settings can't be read nobody is, and the agent's own permissions decide. */
function isChief(agentId: string): boolean {
  try {
    const chiefId = getChiefConfig().agentId
    return Boolean(chiefId) && chiefId === agentId
  } catch (error) {
    console.warn('[Governance] The chief’s settings can’t be read:', error)
    return false
  }
}
