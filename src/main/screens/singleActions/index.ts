import { browserStatus } from '../../frame/debugging/index.ts'
import { getPlatformAdapter } from '../../frame/desktopAccess/index.ts'
import { broadcastToRenderer, handle } from '../../frame/messages/index.ts'
import { getControlConfig, setControlConfig } from '../../frame/settings/index.ts'
import { probeInput, readFocusedValue, readModal, readState, testInputDispatch } from './diagnostics.ts'
import {
  declineControlAction,
  executeApprovedControlAction,
  executeControlAction,
  listControlAudit,
} from './gate.ts'
import {
  deleteRecordings,
  getRecordingSession,
  keepPurgingRecordings,
  listRecordingSessions,
  purgeExpiredRecordings,
} from './recordings.ts'
import {
  abortControlTask,
  advanceControlTask,
  completeControlTask,
  createControlTask,
  getControlTask,
  listControlTasks,
  pauseControlTask,
  resumeControlTask,
  startControlTask,
} from './tasks.ts'

export { DIRECTIONS, refuseBanned, refuseBannedPage, whileInFront, withInputAlone } from './actions.ts'
export { endWithEscape, withFreeEscape } from './escape.ts'
export { getRecordingSession, RECORDINGS_DIR, writeRecordingSession } from './recordings.ts'

const SUCCESS = { success: true } as const

export function registerControlHandlers(): void {
  const { accessibility, screenRecording } = getPlatformAdapter().checkPermissions()
  console.log(`[Startup:permissions] accessibility=${accessibility} screen=${screenRecording}`)
  registerDiagnostics()
  registerActions()
  registerTasks()
  registerRecordings()
}

function registerDiagnostics(): void {
  handle('control:diag:permissions', () => getPlatformAdapter().checkPermissions())
  handle('control:diag:displays', () => getPlatformAdapter().getDisplays())
  handle('control:diag:targets', () => getPlatformAdapter().listTargets())
  handle('control:diag:readState', readState)
  handle('control:diag:focusedValue', readFocusedValue)
  handle('control:diag:modal', readModal)
  handle('control:diag:inputDispatch', testInputDispatch)
  handle('control:diag:inputProbe', probeInput)
  handle('control:cdpStatus', browserStatus)
}

function registerActions(): void {
  handle('control:execute', executeControlAction)
  // The page's own request is ignored. What is done is the action that was stored under this id.
  handle('control:approve', (_request, auditId, port) => executeApprovedControlAction(auditId, port))
  handle('control:decline', auditId => {
    declineControlAction(auditId)
    return SUCCESS
  })
  handle('control:audit', listControlAudit)
  handle('control:pushApproval', item => {
    broadcastToRenderer('control:approvalNeeded', item)
    return SUCCESS
  })
}

function registerTasks(): void {
  handle('control:taskCreate', createControlTask)
  handle('control:taskGet', getControlTask)
  handle('control:taskList', listControlTasks)
  handle('control:taskStart', startControlTask)
  handle('control:taskAdvance', advanceControlTask)
  handle('control:taskPause', pauseControlTask)
  handle('control:taskResume', resumeControlTask)
  handle('control:taskAbort', abortControlTask)
  handle('control:taskComplete', completeControlTask)
}

function registerRecordings(): void {
  handle('control:getConfig', getControlConfig)
  handle('control:setConfig', async patch => {
    setControlConfig(patch)
    await purgeExpiredRecordings()
    return getControlConfig()
  })
  handle('control:recordingList', listRecordingSessions)
  handle('control:recordingGet', getRecordingSession)
  handle('control:recordingPurge', async () => {
    await purgeExpiredRecordings()
    return SUCCESS
  })
  handle('control:recordingDelete', async sessionIds => {
    await deleteRecordings(sessionIds)
    return SUCCESS
  })
  keepPurgingRecordings()
}
