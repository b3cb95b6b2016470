/*
 * Ties the `cu:` and `governance:cuGrants:` channels to the functions that answer them, once
 * `registerComputerUseHandlers` runs.
 */
import { handle } from '../messages/index.ts'
import { getCuIterationCap, getCuModelId, setCuIterationCap, setCuModelId } from '../settings/index.ts'
import { registerApprovalAnswers } from './approval.ts'
import { listClassGrants, revokeClassGrant } from './grants.ts'
import { availableCuModels, DEFAULT_CU_MODEL_ID } from './models.ts'
import { latestNews } from './news.ts'

/**
 * Falls back at each read, so the default applies without being stored.
 */
const chosenModel = () => getCuModelId() ?? DEFAULT_CU_MODEL_ID

export function registerComputerUseHandlers(): void {
  registerApprovalAnswers()
  handle('cu:availableModels', availableCuModels)
  handle('cu:getModel', chosenModel)
  handle('cu:setModel', id => {
    setCuModelId(id)
    // Answers with what a fresh read gives, not with `id` itself.
    return chosenModel()
  })
  handle('cu:getCap', getCuIterationCap)
  handle('cu:setCap', setCuIterationCap)
  handle('cu:getNews', latestNews)
  handle('governance:cuGrants:list', listClassGrants)
  handle('governance:cuGrants:revoke', revokeClassGrant)
}
