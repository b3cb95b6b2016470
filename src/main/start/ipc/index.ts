/*
 * Connects the main process to its pages: `registerHandlers` calls the registering functions of
 * the subsystems one by one, and two small channels are answered right here. One is a ping that
 * also lists the channels. The other receives confirmations of pushes: a waiter stands in
 * `pendingAcks` under its nonce until the page reports that nonce, and is then taken out and
 * called. Further channels, such as those of the chief, voice and meetings, are registered by the
 * steps in `startup/initialisation.ts`.
 */
import { registerDispatchHandlers } from '../../agentWork/dispatch/index.ts'
import { registerMediaHandlers } from '../../agentWork/media/index.ts'
import { registerMemoryEntryHandlers, registerMemoryNoteHandlers } from '../../agentWork/memory/index.ts'
import { registerActingHandlers } from '../../agentWork/serviceActions/index.ts'
import { registerWorkflowHandlers } from '../../agentWork/workflows/index.ts'
import { registerPlayerBridge } from '../../chief/capabilities/index.ts'
import { registerEventHandlers } from '../../frame/events/index.ts'
import { handle, onReport, registeredChannels } from '../../frame/messages/index.ts'
import { registerNotificationHandlers } from '../../frame/notifications/index.ts'
import { registerOverlayIpcHandlers } from '../../frame/orb/index.ts'
import { registerSettingsHandlers } from '../../frame/settings/index.ts'
import { registerUpdateSettingHandlers } from '../../frame/updates/index.ts'
import { registerBackupHandlers } from '../../keeping/backup/index.ts'
import { registerMoveHandlers } from '../../keeping/move/index.ts'
import { registerAuthHandlers } from '../../keeping/operator/index.ts'
import { registerRestoreHandlers } from '../../keeping/restore/index.ts'
import {
  registerWorkspaceHandlers,
  registerWorkspaceRegistryHandlers,
} from '../../keeping/workspaces/index.ts'
import { registerProviderHandlers } from '../../models/asking/index.ts'
import { registerPromptHandlers } from '../../models/prompts/index.ts'
import { registerAgentHandlers } from '../../records/agents/index.ts'
import { registerAppHandlers } from '../../records/apps/index.ts'
import { registerArtifactHandlers } from '../../records/artifacts/index.ts'
import { registerFindingHandlers, registerGovernanceHandlers } from '../../records/governance/index.ts'
import { registerOrganisationHandlers } from '../../records/organisation/index.ts'
import { registerTaskHandlers } from '../../records/tasks/index.ts'
import { registerTrustHandlers } from '../../records/trust/index.ts'
import { registerConnectionHandlers } from '../../services/connections/index.ts'
import { registerSearchHandlers } from '../../services/search/index.ts'
import { registerCockpitHandlers } from '../../speech/cockpit/index.ts'
import { registerDispatchCheckHandler } from './dispatchCheck.ts'
import { registerProfileHandler } from './profile.ts'

/**
 * The table of request channels behind the pages' stores and services. Each family registers its channels with a
 * function of its own, listed here in order; called once, before the first window exists.
 */
export function registerHandlers(): void {
  registerPlayerBridge()
  // Has a guard of its own, so it does no harm if something else has called it before this table
  // runs.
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
  // Speaks for this table alone. Channels that are registered during initialisation are not
  // covered by it.
  console.log('[IPC] All handlers registered')
}

function registerSystemHandlers(): void {
  // The list of channels is asked for at each ping, not once at this point, where
  // `registerDispatchCheckHandler` and the steps of the initialisation have yet to add theirs.
  handle('system:ping', () => ({
    ok: true,
    timestamp: new Date().toISOString(),
    registeredChannels: registeredChannels(),
  }))
}

/** Waiters for the confirmation of a push, by the nonce that the push carried. */
export const pendingAcks = new Map<string, (received: true) => void>()

/**
 * Stays true for the life of the process; nothing sets it back.
 */
let ackHandlerRegistered = false

/**
 * Can be called more than once: the first call adds the listener, later ones return at once. It is
 * exported so that confirmations can be received without registering the whole table.
 */
export function registerRendererAckHandler(): void {
  if (ackHandlerRegistered) return
  ackHandlerRegistered = true
  onReport('renderer:ack', nonce => {
    // The waiter is taken out of the map before it is called, so each one is called at most once.
    // If the nonce 'a' is reported twice, the second report finds no entry. The same goes for a
    // nonce that nobody waits for: the deletion changes nothing and the optional call is skipped.
    // There is no time limit here, so an entry without a report stays until its owner deletes it.
    const resolve = pendingAcks.get(nonce)
    pendingAcks.delete(nonce)
    resolve?.(true)
  })
}
