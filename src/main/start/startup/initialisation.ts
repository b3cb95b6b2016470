/*
 * Holds the start-up sequence as data: each step has a name and a function, and some have a
 * warning text for the case that they fail. The order carries the meaning. The database is brought
 * up to date first, then what a crash interrupted is settled, then the providers are loaded, and
 * after that the scheduler, the channels and the background work begin. Steps that ask whether the
 * workspace is newly restored or adopted stand before the one that tidies up after its arrival.
 */
import type { HrConfig } from '../../../contract/index.ts'
import { registerHrHandlers, startHrAgent } from '../../agentWork/hr/index.ts'
import { processWaitingNotes } from '../../agentWork/memory/index.ts'
import { startAgentMemoryManager } from '../../agentWork/memoryManager/index.ts'
import { registerSkillHandlers } from '../../agentWork/skills/index.ts'
import { registerTerminalHandlers } from '../../agentWork/terminal/index.ts'
import { noteRestored, registerVaultHandlers } from '../../agentWork/vault/index.ts'
import {
  forgetSeenEvents,
  rehydrateActiveRuns,
  skipMissedRuns,
  startEventPoller,
  startScheduler,
  verifyConnectorCredentials,
} from '../../agentWork/workflows/index.ts'
import { answerInMeeting, endInterruptedActions, registerChiefHandlers } from '../../chief/answering/index.ts'
import { getChiefConfig, getHrConfig, registerPauseHandlers } from '../../frame/settings/index.ts'
import {
  followWorkspace,
  initWorkspace,
  runMigrations,
  sessionLog,
  WORKSPACE_DIR,
} from '../../frame/storage/index.ts'
import { isNewlyAdopted, isNewlyRestored, tidyArrival } from '../../keeping/arrival/index.ts'
import { removeUnfinished } from '../../keeping/backup/index.ts'
import { registerEducationHandlers } from '../../learning/education/index.ts'
import { providerRegistry } from '../../models/asking/index.ts'
import { getApiKey } from '../../models/keys/index.ts'
import { listProviders } from '../../models/providers/index.ts'
import { backfillAgentFolders } from '../../records/agents/index.ts'
import { registerApprovalHandlers } from '../../records/approvals/index.ts'
import { noteNewestTask } from '../../records/artifacts/index.ts'
import { recoverInterruptedTasks } from '../../records/tasks/index.ts'
import { registerPerceptionHandlers } from '../../screens/perception/index.ts'
import { registerComputerUseHandlers } from '../../screens/screenTasks/index.ts'
import { registerControlHandlers } from '../../screens/singleActions/index.ts'
import { resetServerAddresses } from '../../services/connections/index.ts'
import { endInterruptedMeetings, registerMeetingIpc } from '../../speech/meetings/index.ts'
import { registerVoiceHandlers } from '../../speech/voice/index.ts'
import type { Step } from './steps.ts'

/**
 * Everything that has to stand before a page may ask for it, in this order. A subsystem adds its function at its
 * place; nothing of another subsystem is changed here.
 */
export const initialisation: readonly Step[] = [
  { name: 'database schema', run: runMigrations },
  { name: 'workspace row', run: initWorkspace },
  { name: 'stored paths', run: followWorkspace },
  {
    name: 'newest task',
    run: noteNewestTask,
    warning: '[App] Orphaned artifacts stay until the next start:',
  },
  { name: 'interrupted tasks', run: recoverInterruptedTasks },
  {
    name: 'interrupted meetings',
    run: endInterruptedMeetings,
    warning: '[Meeting] Tidying up after a crash failed:',
  },
  {
    name: 'interrupted actions of the chief',
    run: endInterruptedActions,
    warning: '[Chief] What a crash cut short could not be told:',
  },
  {
    name: 'agent folders',
    run: backfillAgentFolders,
    warning: '[App] Agent folder backfill failed:',
  },
  {
    name: 'addresses in a workspace from elsewhere',
    // Stands before the provider registry, so that `loadFromStorage` runs only after the addresses
    // were reset.
    run: () => {
      // A restored workspace is always reset. An adopted one is reset only if none of its
      // providers has a key here: with two providers and a key for one of them, it counts as the
      // user's own and keeps its addresses. With no providers at all, `every` is true, so the
      // addresses are reset.
      if (!isNewlyRestored(WORKSPACE_DIR) && !isSomebodyElses()) return
      providerRegistry.resetAddresses()
      resetServerAddresses()
    },
  },
  { name: 'provider registry', run: () => providerRegistry.loadFromStorage() },
  { name: 'active workflow runs', run: rehydrateActiveRuns },
  {
    name: 'waiting memory notes',
    run: processWaitingNotes,
    warning: '[Memory] Startup processing failed:',
  },
  {
    name: 'unfinished backups',
    run: removeUnfinished,
    warning: '[Backup] What a crash left could not be removed:',
  },
  {
    name: 'what a restored workspace knows of the outside',
    // Concerns restored workspaces only; one that was merely adopted keeps what it knows. It has
    // to run before the scheduler and the event poller start, so that both find missed runs
    // already skipped and seen events already forgotten.
    run: () => {
      if (!isNewlyRestored(WORKSPACE_DIR)) return
      forgetSeenEvents()
      skipMissedRuns()
      noteRestored()
    },
  },
  { name: 'workflow scheduler', run: startScheduler },
  { name: 'memory manager', run: startAgentMemoryManager },
  { name: 'chief channels', run: registerChiefHandlers },
  { name: 'skill channels', run: registerSkillHandlers },
  {
    name: 'education and approvals channels',
    // Two subsystems share this step. If the first function throws, the second is not called and
    // its channels are missing.
    run: () => {
      registerEducationHandlers()
      registerApprovalHandlers()
    },
  },
  { name: 'voice and conversation channels', run: registerVoiceHandlers },
  { name: 'meeting channels', run: () => registerMeetingIpc(answerInMeeting) },
  { name: 'chief', run: () => announce('Chief', getChiefConfig()) },
  { name: 'terminal channels', run: registerTerminalHandlers },
  {
    name: 'control and computer-use channels',
    // As one step, these three stand or fall together: an error in one leaves those after it
    // unregistered.
    run: () => {
      registerControlHandlers()
      registerPerceptionHandlers()
      registerComputerUseHandlers()
    },
  },
  { name: 'HR channels', run: registerHrHandlers },
  { name: 'notes-vault channels', run: registerVaultHandlers },
  { name: 'HR agent', run: () => announce('HrAgent', getHrConfig()) },
  { name: 'HR loops', run: startHrAgent },
  { name: 'pause switch', run: registerPauseHandlers },
  { name: 'connector event poller', run: startEventPoller },
  { name: 'connector credentials', run: checkConnections },
  { name: 'session log', run: () => sessionLog('APP_STARTED', { version: __APP_VERSION__ }) },
  {
    name: 'replaced workspace',
    // Comes this late so that what was replaced still exists while the steps above run.
    run: () => tidyArrival(WORKSPACE_DIR),
    warning: '[Workspace] What was replaced could not be removed:',
  },
  { name: 'end', run: () => console.log('[App] Storage and providers initialized') },
]

/** Whether a workspace was found in a folder that has no key of this user’s. */
const isSomebodyElses = () =>
  isNewlyAdopted(WORKSPACE_DIR) && listProviders().every(({ id }) => getApiKey(id) === null)

/**
 * Serves both the chief and the HR agent, whose settings share these three fields. It only writes
 * a line to the log; nothing is started or changed.
 */
function announce(
  area: string,
  { agentId, agentName, onboardingComplete }: Pick<HrConfig, 'agentId' | 'agentName' | 'onboardingComplete'>,
): void {
  // Both are needed. Onboarding marked as complete with an empty `agentId` is still logged as not
  // complete, since there would be no agent to name.
  const isReady = onboardingComplete && agentId
  console.log(
    `[${area}] ${isReady ? `System agent ready: ${agentName} (${agentId})` : 'Onboarding not complete — awaiting renderer setup.'}`,
  )
}

/** Checks the connections. The start doesn't wait for it, since services take their time to answer. */
function checkConnections(): void {
  // The promise is neither awaited nor returned, so the step is over while the services are still
  // being asked. That is why the error has to be caught here: otherwise it would reach the
  // `unhandledRejection` hook and be logged as a crash.
  verifyConnectorCredentials().catch(error =>
    console.error('[App] Connector credential verification failed:', error),
  )
}
