import { setTimeout as sleep } from 'node:timers/promises'
import { getPlatformAdapter } from '../../frame/desktopAccess/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { handle } from '../../frame/messages/index.ts'
import {
  getCuIterationCap,
  getCuModelId,
  setCuIterationCap,
  setCuModelId,
} from '../../frame/settings/index.ts'
import { closeApproval, registerApprovalAnswers, showApproval } from './approval.ts'
import { listClassGrants, revokeClassGrant } from './grants.ts'
import { availableCuModels, DEFAULT_CU_MODEL_ID } from './models.ts'
import { latestNews } from './news.ts'
import { startComputerUseTask, stopAnyTask } from './start.ts'
import { isTaskActive, signalPausedTask } from './task.ts'

const SHOWN_MS = 1200
const SOMEWHERE = { x: 100, y: 100, width: 600, height: 400 }

const chosenModel = () => getCuModelId() ?? DEFAULT_CU_MODEL_ID

export function registerComputerUseHandlers(): void {
  registerApprovalAnswers()
  handle('cu:availableModels', availableCuModels)
  handle('cu:getModel', chosenModel)
  handle('cu:setModel', id => {
    setCuModelId(id)
    return chosenModel()
  })
  handle('cu:start', startComputerUseTask)
  handle('cu:stop', () =>
    stopAnyTask() ? { ok: true } : { ok: false, reason: 'No computer-use task is running.' },
  )
  handle('cu:resume', () => ({ ok: signalPausedTask({ type: 'resume' }) }))
  handle('cu:steer', instruction => ({ ok: signalPausedTask({ type: 'steer', instruction }) }))
  handle('cu:diagApprovalFocus', testApprovalFocus)
  handle('cu:getCap', getCuIterationCap)
  handle('cu:setCap', setCuIterationCap)
  handle('cu:getNews', latestNews)
  handle('governance:cuGrants:list', listClassGrants)
  handle('governance:cuGrants:revoke', revokeClassGrant)
}

/** Whether the question beside an application leaves the focus there. */
async function testApprovalFocus(targetApp: string) {
  if (isTaskActive())
    throw new ExplainedError('A task is working on the screen. Try again once it has ended.')
  const adapter = getPlatformAdapter()
  const front = async () => (await adapter.getFrontmost())?.appId ?? null
  await adapter.activateTarget(targetApp)
  const before = await front()
  const bounds = (await adapter.windowBounds(targetApp)) ?? SOMEWHERE
  const rationale = 'focus test — auto-approves in 1.2s'
  const actions = [{ type: 'diagnostic' }]
  showApproval(
    { iterationN: 0, actionType: 'diagnostic', actions, targetName: targetApp, rationale, flags: [] },
    bounds,
  )
  await sleep(SHOWN_MS)
  const after = await front()
  closeApproval()
  return { targetApp, before, after, identical: before === after }
}
