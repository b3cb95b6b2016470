import { registerWaiting } from '../approvals/index.ts'
import { messageOf } from '../errors/index.ts'
import { handle } from '../messages/index.ts'
import {
  assertExecutable,
  getCurriculum,
  listCurricula,
  listProposed,
  ratifyCurriculum,
  rejectCurriculum,
  requireCurriculum,
  saveEstimate,
} from './curricula.ts'
import { costEstimateFromTelemetry } from './estimate.ts'
import { graduationPreconditions, moduleRunStatus } from './moduleRuns.ts'
import { persistModule } from './persistModule.ts'
import { CurriculumSourcingError, generateCurriculum } from './sourcing.ts'
import { runModule } from './study.ts'
import { endWork, listWork } from './work.ts'

export function registerEducationHandlers(): void {
  registerWaiting('curriculum-ratification', listProposed)
  handle('education:listWork', listWork)
  handle('education:endWork', endWork)
  handle('education:generate', (agentId, domain) =>
    generateCurriculum(agentId, domain).catch(error => {
      if (error instanceof CurriculumSourcingError) return { ok: false, reason: error.message } as const
      throw error
    }),
  )
  handle('education:get', getCurriculum)
  handle('education:list', listCurricula)
  handle('education:ratify', ratifyCurriculum)
  handle('education:reject', rejectCurriculum)
  handle('education:recomputeEstimate', id => {
    const { modules } = requireCurriculum(id)
    const tier3 = modules.filter(({ practice_tier }) => practice_tier === 3).length
    const estimate = costEstimateFromTelemetry(tier3, modules.length)
    saveEstimate(id, estimate)
    return estimate
  })
  handle('education:runModule', runModule)
  handle('education:moduleRunStatus', moduleRunStatus)
  handle('education:graduationPreconditions', graduationPreconditions)
  registerDiagnostics()
}

/** They prove that two rules hold, and change nothing. */
function registerDiagnostics(): void {
  handle('education:diagPersistNoSource', async (agentId, curriculumId) => {
    const module = {
      path_label: 'diag',
      module_order: 99,
      title: 'diag-no-source-module',
      objectives_json: '["should never persist"]',
      practice_tier: 1,
      assessment_design: 'n/a',
      threshold: 'n/a',
    }
    try {
      await persistModule(agentId, curriculumId, module, [])
      return { rejected: false, error: 'PERSISTED — THIS IS A DEFECT' }
    } catch (error) {
      return { rejected: true, reason: messageOf(error) }
    }
  })
  handle('education:diagAssertExecutable', curriculumId => {
    try {
      assertExecutable(curriculumId)
      return { allowed: true }
    } catch (error) {
      return { allowed: false, reason: messageOf(error) }
    }
  })
}
