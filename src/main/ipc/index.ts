import { registerActingHandlers } from '../acting/index.ts'
import { registerAgentHandlers } from '../agents/index.ts'
import { registerAppHandlers } from '../apps/index.ts'
import { registerArtifactHandlers } from '../artifacts/index.ts'
import { registerBackupHandlers } from '../backup/index.ts'
import { registerPlayerBridge } from '../capabilities/index.ts'
import { registerCockpitHandlers } from '../cockpit/index.ts'
import { registerConnectionHandlers } from '../connections/index.ts'
import { registerDispatchHandlers } from '../dispatch/index.ts'
import { registerEventHandlers } from '../events/index.ts'
import { registerFindingHandlers, registerGovernanceHandlers } from '../governance/index.ts'
import { registerMediaHandlers } from '../media/index.ts'
import { registerMemoryEntryHandlers, registerMemoryNoteHandlers } from '../memory/index.ts'
import { handle, onReport, registeredChannels } from '../messages/index.ts'
import { registerProviderHandlers } from '../models/index.ts'
import { registerMoveHandlers } from '../move/index.ts'
import { registerNotificationHandlers } from '../notifications/index.ts'
import { registerAuthHandlers } from '../operator/index.ts'
import { registerOverlayIpcHandlers } from '../orb/index.ts'
import { registerOrganisationHandlers } from '../organisation/index.ts'
import { registerPromptHandlers } from '../prompts/index.ts'
import { registerRestoreHandlers } from '../restore/index.ts'
import { registerSearchHandlers } from '../search/index.ts'
import { registerSettingsHandlers } from '../settings/index.ts'
import { registerTaskHandlers } from '../tasks/index.ts'
import { registerTrustHandlers } from '../trust/index.ts'
import { registerUpdateSettingHandlers } from '../updates/index.ts'
import { registerWorkflowHandlers } from '../workflows/index.ts'
import { registerWorkspaceHandlers, registerWorkspaceRegistryHandlers } from '../workspaces/index.ts'
import { registerDispatchCheckHandler } from './dispatchCheck.ts'
import { registerProfileHandler } from './profile.ts'

/**
 * The table of request channels behind the pages' stores and services. Each family registers its channels with a
 * function of its own, listed here in order; called once, before the first window exists.
 */
export function registerHandlers(): void {
  registerPlayerBridge()
  registerRendererAckHandler()
  registerAgentHandlers()
  registerTrustHandlers()
  registerAuthHandlers()
  registerTaskHandlers()
  registerArtifactHandlers()
  registerMemoryEntryHandlers()
  registerMemoryNoteHandlers()
  registerEventHandlers()
  registerProviderHandlers()
  registerDispatchHandlers()
  registerPromptHandlers()
  registerSearchHandlers()
  registerMediaHandlers()
  registerSettingsHandlers()
  registerProfileHandler()
  registerOrganisationHandlers()
  registerWorkspaceRegistryHandlers()
  registerWorkspaceHandlers()
  registerBackupHandlers()
  registerRestoreHandlers()
  registerMoveHandlers()
  registerUpdateSettingHandlers()
  registerNotificationHandlers()
  registerGovernanceHandlers()
  registerFindingHandlers()
  registerWorkflowHandlers()
  registerAppHandlers()
  registerOverlayIpcHandlers()
  registerCockpitHandlers()
  registerConnectionHandlers()
  registerActingHandlers()
  registerSystemHandlers()
  registerDispatchCheckHandler()
  console.log('[IPC] All handlers registered')
}

function registerSystemHandlers(): void {
  handle('system:ping', () => ({
    ok: true,
    timestamp: new Date().toISOString(),
    registeredChannels: registeredChannels(),
  }))
}

/** Waiters for the confirmation of a push, by the nonce that the push carried. */
export const pendingAcks = new Map<string, (received: true) => void>()

let ackHandlerRegistered = false

export function registerRendererAckHandler(): void {
  if (ackHandlerRegistered) return
  ackHandlerRegistered = true
  onReport('renderer:ack', nonce => {
    const resolve = pendingAcks.get(nonce)
    pendingAcks.delete(nonce)
    resolve?.(true)
  })
}
