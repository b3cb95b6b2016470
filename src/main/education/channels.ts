import { registerWaiting } from '../approvals/index.ts'
import { messageOf } from '../errors/index.ts'
import { handle } from '../messages/index.ts'
import { groundingProbe, runScenarios } from './assessment.ts'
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
import { graduationPreconditions, listOverview, moduleRunStatus } from './moduleRuns.ts'
import { persistModule } from './persistModule.ts'
import { listAttempts, reviseRubric } from './rubrics.ts'
import { CurriculumSourcingError, generateCurriculum } from './sourcing.ts'
import { runModule } from './study.ts'
import { endWork, listWork } from './work.ts'

export function registerEducationHandlers(): void {
  registerWaiting('curriculum-ratification', listProposed)
  handle('education:overview', listOverview)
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
  handle('education:runScenarios', runScenarios)
  handle('education:attempts', listAttempts)
  handle('education:groundingProbe', groundingProbe)
  registerDiagnostics()
}

/** They prove that the rules of teaching hold, and change nothing. */
function registerDiagnostics(): void {
  handle('education:reviseRubric', async rubricId => {
    const reason = await refusalOf(() => reviseRubric(rubricId))
    return reason === null ? { rejected: false } : { rejected: true, reason }
  })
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
    const reason = await refusalOf(() => persistModule(agentId, curriculumId, module, []))
    return reason === null
      ? { rejected: false, error: 'PERSISTED — THIS IS A DEFECT' }
      : { rejected: true, reason }
  })
  handle('education:diagAssertExecutable', async curriculumId => {
    const reason = await refusalOf(() => assertExecutable(curriculumId))
    return reason === null ? { allowed: true } : { allowed: false, reason }
  })
}

/** Why something can't be done, or null where it was. */
async function refusalOf(attempt: () => unknown): Promise<string | null> {
  try {
    await attempt()
    return null
  } catch (error) {
    return messageOf(error)
  }
}
