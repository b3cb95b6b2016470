/*
 * Settles a module run whose phase is 'exhausted', meaning the agent has used up its attempts on
 * one criterion. The user is first shown what the agent did and did not demonstrate, and then one
 * of three choices is carried out: retrain everything, retrain the module, or graduate with a
 * narrowed scope. Showing and deciding both load the run through the same check, which throws for
 * any other phase. The scope proposed in the first step is also the default for the second.
 */
import type {
  CriterionScore,
  FailureChoice,
  FailureDecisionResult,
  FailurePresentation,
  NarrowedScope,
} from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { DEFAULT_WS_ID, db } from '../../frame/storage/index.ts'
import { approvalsChanged } from '../../records/approvals/index.ts'
import { insertTrustEvidence } from '../../records/trust/index.ts'
import { requireCurriculum } from './curricula.ts'
import { PASSING_SHARE } from './grading.ts'
import { moduleRunStatus, setRunStatus, supersedeEarlier } from './moduleRuns.ts'
import { listAttempts } from './rubrics.ts'
import { runModule } from './study.ts'

/**
 * Part of this wording is matched again where a narrowed scope is checked, so the two must change
 * together. At 29 characters it would pass the length check there.
 */
const NOTHING_MET = '(no criteria met the 80% bar)'
const LEAST_DEMONSTRATED = 20
const LEAST_NOT_DEMONSTRATED = 10

function exhausted(moduleRunId: string) {
  const run = moduleRunStatus(moduleRunId)
  const { phase } = run
  if (phase.kind !== 'exhausted') {
    throw new ExplainedError(`Failure choice applies only to exhausted modules — status is '${run.status}'.`)
  }
  const curriculum = requireCurriculum(run.curriculum_id)
  const module = curriculum.modules.find(({ id }) => id === run.module_id)
  if (!module) throw new ExplainedError('Module not found on the chosen path.')
  return { run, curriculum, module, criterion: phase.criterion, count: phase.attempts }
}

/** What an agent has shown and what not, for the user who decides how it goes on. */
export function failurePresentation(moduleRunId: string): FailurePresentation {
  const { run, curriculum, module, criterion, count } = exhausted(moduleRunId)
  // A criterion counts only from an attempt that passed as a whole, and only with 80% of its own
  // points: 4 of 5 counts, 3 of 5 doesn't.
  const met = listAttempts(moduleRunId)
    .filter(({ passed }) => passed)
    .flatMap(({ scores_json }): CriterionScore[] => JSON.parse(scores_json))
    .filter(({ points, maxPoints }) => points / maxPoints >= PASSING_SHARE)
    .map(score => score.criterion)
  // The failed criterion is left out even if another attempt met it, so that it never stands on
  // both sides of the proposal.
  const demonstrated = [...new Set(met)].filter(name => name !== criterion).join('; ')
  return {
    moduleRunId,
    agentId: run.learner_agent_id,
    domain: curriculum.domain,
    moduleTitle: module.title,
    failedCriterion: criterion,
    attemptsExhausted: count,
    options: ['retrain-all', 'retrain-module', 'graduate-narrowed'],
    scopeProposal: { demonstrated: demonstrated || NOTHING_MET, notDemonstrated: criterion },
  }
}

/** Does what the user has chosen for a module that its agent has failed for good. */
export async function decideFailure(
  moduleRunId: string,
  choice: FailureChoice,
  scope: NarrowedScope = failurePresentation(moduleRunId).scopeProposal,
): Promise<FailureDecisionResult> {
  // A scope given by the caller has not been through this check, only the default one has.
  const { run, module, criterion } = exhausted(moduleRunId)
  const settle = (status: string, context: object, narrowed?: object) => {
    db.transaction(() => {
      // Only the two retrain choices get here, since they pass no narrowed scope.
      if (!narrowed) supersedeEarlier(moduleRunId)
      setRunStatus(moduleRunId, status, narrowed && JSON.stringify(narrowed))
      insertTrustEvidence({
        workspaceId: DEFAULT_WS_ID,
        actionCategory: 'curriculum-failure-choice',
        agentId: run.learner_agent_id,
        decision: 'approved',
        context: { choice, moduleRunId, moduleTitle: module.title, failedCriterion: criterion, ...context },
      })
    })
    // Called after the transaction, so that whoever reads the approvals now finds the new status.
    approvalsChanged()
  }

  // This starts no run itself. It records the choice, and the modules are then run one by one.
  if (choice === 'retrain-all') {
    settle(`superseded (retrain-all ordered; was: failed criterion ${criterion})`, {
      note: 'full-curriculum retrain ordered; module re-execution proceeds via runModule per module',
    })
    console.log(`[Edu:failure] curriculum ${run.curriculum_id.slice(0, 8)} — retrain all`)
    return { choice, status: 'retrain-all-ordered' }
  }
  if (choice === 'retrain-module') {
    // The choice is used up only once the new run has begun.
    const { moduleRunId: newModuleRunId, runId } = await runModule(run.curriculum_id, module.module_order)
    settle(`superseded (module retrain ordered; was: failed criterion ${criterion})`, {
      note: 'module-level re-entry; prior modules preserved',
      newModuleRunId,
    })
    console.log(`[Edu:failure] ${newModuleRunId.slice(0, 8)} — retrain "${module.title}"`)
    return { choice, status: 'module-retrain-started', newModuleRunId, runId }
  }
  // Checked before anything is written, so a refused scope leaves the choice open for another try.
  requireScope(scope, criterion)
  settle(
    `graduated-narrowed (criterion not demonstrated: ${criterion})`,
    { scope },
    { ...scope, recordedAt: new Date().toISOString() },
  )
  console.log(`[Edu:failure] narrowed: ${scope.demonstrated.slice(0, 60)} — not: ${scope.notDemonstrated}`)
  return { choice, status: 'graduated-narrowed', scope }
}

function requireScope({ demonstrated, notDemonstrated }: NarrowedScope, criterion: string): void {
  if (demonstrated.trim().length < LEAST_DEMONSTRATED || demonstrated.includes('no criteria met')) {
    throw new ExplainedError(
      'NARROWED SCOPE REJECTED: "demonstrated" must concretely name what was actually shown (>= 20 chars, not the empty-proposal placeholder) — a narrowed graduation with nothing demonstrated is not a graduation.',
    )
  }
  const missing = notDemonstrated.trim()
  // The exact name of the failed criterion is accepted however short it is: 'Accuracy' has 8
  // characters, under the least of 10.
  if (missing !== criterion && missing.length < LEAST_NOT_DEMONSTRATED) {
    throw new ExplainedError(
      'NARROWED SCOPE REJECTED: "notDemonstrated" must concretely name what was NOT demonstrated.',
    )
  }
}
