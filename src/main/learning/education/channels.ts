/*
 * Binds the education functions to the channels on which they are requested, and tells the
 * approvals module how to list four kinds of waiting decision and find their outcome. One call of
 * registerEducationHandlers does all of it, with two helpers for the spot checks and the
 * diagnostics. Most functions are handed over as they are, so their arguments and results are
 * those of the channel. Code stands here where a caller needs another shape: a sourcing failure as
 * an answer, an estimate saved before it is returned, or a briefing joined from a graduation and
 * its curriculum.
 */
import type { GraduationBriefing } from '../../../contract/index.ts'
import { ExplainedError, messageOf } from '../../frame/errors/index.ts'
import { handle } from '../../frame/messages/index.ts'
import { registerWaiting } from '../../records/approvals/index.ts'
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
import { estimateFor } from './estimate.ts'
import { decideFailure, failurePresentation } from './failure.ts'
import {
  declareModuleNotRun,
  defectRate,
  graduate,
  latestGraduation,
  listTrustProposals,
  settledModules,
} from './graduation.ts'
import { authoredSkill, authorGraduationSkill } from './graduationSkill.ts'
import { graduationPreconditions, listExhausted, listOverview, moduleRunStatus } from './moduleRuns.ts'
import { checkOutcomeOf, choiceOf, curriculumBehind, ratificationOf, trustDecisionOf } from './outcomes.ts'
import { persistModule } from './persistModule.ts'
import { runTier3Practice } from './practice.ts'
import { runRemediation } from './remediation.ts'
import { reviseRubric } from './rubrics.ts'
import { CurriculumSourcingError, generateCurriculum } from './sourcing.ts'
import {
  attemptsForUser,
  listOpenChecks,
  listSpotChecks,
  setMadThreshold,
  spotCheckPayload,
  spotCheckSkip,
  spotCheckStart,
  spotCheckSubmit,
  taperStatus,
} from './spotChecks.ts'
import { runModule } from './study.ts'
import { proposeTrustChange, resolveTrustProposal } from './trustProposal.ts'
import { endWork, listWork } from './work.ts'

export function registerEducationHandlers(): void {
  // The keys are the names under which approvals are indexed: proposeCurriculum writes
  // 'curriculum-ratification' with its proposal, so a name changed here has to change there too.
  const kinds = {
    'curriculum-ratification': { list: listProposed, outcomeOf: ratificationOf },
    'curriculum-failure-choice': { list: listExhausted, outcomeOf: choiceOf },
    'spot-check': { list: listOpenChecks, outcomeOf: checkOutcomeOf },
    'graduation-trust-proposal': { list: listTrustProposals, outcomeOf: trustDecisionOf },
  }
  // Adds the subjectOf that the four kinds share, so a further kind needs no more than its entry
  // above.
  for (const [name, kind] of Object.entries(kinds))
    registerWaiting(name, { ...kind, subjectOf: curriculumBehind })
  handle('education:overview', listOverview)
  handle('education:listWork', listWork)
  handle('education:endWork', endWork)
  // A success is the curriculum itself and has no `ok`, so callers tell the two apart by `'ok' in
  // answer`. Other errors, such as a cancelled search, still reject.
  handle('education:generate', (...wish) =>
    generateCurriculum(...wish).catch(error => {
      // `as const` keeps `ok` as the literal false, by which the types can tell a failure from a
      // curriculum.
      if (error instanceof CurriculumSourcingError) return { ok: false, reason: error.message } as const
      throw error
    }),
  )
  handle('education:get', getCurriculum)
  handle('education:list', listCurricula)
  handle('education:ratify', ratifyCurriculum)
  handle('education:reject', rejectCurriculum)
  // An unknown id throws in requireCurriculum, before anything is saved.
  handle('education:recomputeEstimate', id => {
    const estimate = estimateFor(requireCurriculum(id).modules)
    // Saved as well as returned, so that the next reading of the curriculum shows the same numbers
    // as this answer.
    saveEstimate(id, estimate)
    return estimate
  })
  handle('education:runModule', runModule)
  handle('education:moduleRunStatus', moduleRunStatus)
  handle('education:graduationPreconditions', graduationPreconditions)
  handle('education:runScenarios', runScenarios)
  handle('education:attempts', attemptsForUser)
  handle('education:groundingProbe', groundingProbe)
  handle('education:runRemediation', runRemediation)
  handle('education:runTier3Practice', runTier3Practice)
  handle('education:failurePresentation', failurePresentation)
  handle('education:decideFailure', decideFailure)
  handle('education:declareModuleNotRun', declareModuleNotRun)
  handle('education:graduate', graduate)
  handle('education:graduationBriefing', briefing)
  handle('education:defectRate', defectRate)
  handle('education:authorGraduationSkill', authorGraduationSkill)
  handle('education:proposeTrustChange', proposeTrustChange)
  handle('education:resolveTrustProposal', resolveTrustProposal)
  registerCheckHandlers()
  registerDiagnostics()
}

function registerCheckHandlers(): void {
  handle('education:spotCheckStart', spotCheckStart)
  handle('education:spotCheckPayload', spotCheckPayload)
  handle('education:spotCheckSubmit', spotCheckSubmit)
  handle('education:spotCheckSkip', spotCheckSkip)
  handle('education:listSpotChecks', listSpotChecks)
  handle('education:taperStatus', taperStatus)
  // The answer says that the threshold was set: if setMadThreshold throws, `ok` isn't reached.
  handle('education:setSpotCheckThreshold', threshold => {
    setMadThreshold(threshold)
    return { ok: true }
  })
}

/**
 * The graduation is looked up first, so a curriculum without one ends here, before
 * proposeTrustChange is called for it. The result joins the graduation's own figures with the
 * curriculum's present domain and status.
 */
function briefing(curriculumId: string): GraduationBriefing {
  const graduation = latestGraduation(curriculumId)
  if (!graduation) throw new ExplainedError('Not graduated.')
  const curriculum = requireCurriculum(curriculumId)
  const { domain, status } = curriculum
  const { scope, numbers, evidence, graduated_at: graduatedAt } = graduation
  return {
    briefingMoment: 'graduation (4 of 4: plan · module milestone · failure decision · graduation)',
    ...{ domain, status, scope, numbers, evidence, graduatedAt },
    modules: settledModules(graduation),
    authoredSkill: authoredSkill(curriculum),
    trustProposal: proposeTrustChange(curriculumId),
  }
}

/** For checks from outside that the rules of teaching hold. They change nothing. */
function registerDiagnostics(): void {
  handle('education:reviseRubric', async rubricId => {
    const reason = await refusalOf(() => reviseRubric(rubricId))
    // Compared with null and not tested for truth, so a refusal without a message would still
    // count as one.
    return reason === null ? { rejected: false } : { rejected: true, reason }
  })
  // The module has its fields filled in, but the last argument, its list of pages, is empty. What
  // is tried is thus whether a module without a source gets stored.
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
    // Null means that persistModule went through, which is the bad outcome here and is answered
    // with an error.
    return reason === null
      ? { rejected: false, error: 'PERSISTED — THIS IS A DEFECT' }
      : { rejected: true, reason }
  })
  handle('education:diagAssertExecutable', async curriculumId => {
    // Allowed is 'ratified' alone. A proposed, rejected or graduated curriculum gives `allowed:
    // false`, and so does an unknown id, with “Curriculum not found.” as its reason.
    const reason = await refusalOf(() => assertExecutable(curriculumId))
    return reason === null ? { allowed: true } : { allowed: false, reason }
  })
}

/** Why something can't be done, or null where it was. */
async function refusalOf(attempt: () => unknown): Promise<string | null> {
  try {
    // The call stands inside the try and is awaited, so both an error thrown at once, as by
    // assertExecutable, and a later rejection end in the catch.
    await attempt()
    return null
  } catch (error) {
    return messageOf(error)
  }
}
