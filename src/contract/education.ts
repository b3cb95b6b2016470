import type { TrustMode } from './agents.ts'
import type { CuStartResult } from './computerUse.ts'
import type { ShortText } from './texts.ts'

/** A curriculum with its modules. The fields are named as in the table, and JSON is given as text. */
export interface Curriculum extends CurriculumRow {
  readonly modules: readonly CurriculumModule[]
}

export interface CurriculumRow {
  readonly id: string
  readonly agent_id: string
  readonly domain: ShortText
  readonly status: 'proposed' | 'ratified' | 'rejected' | 'graduated' | 'graduated-narrowed-scope'
  readonly chosen_path: string | null
  readonly thresholds_json: string
  readonly cost_estimate_json: string
  readonly gaps_json: string
  readonly created_at: string
  readonly ratified_at: string | null
  readonly rejection_reason: string | null
}

/** A curriculum in short form, for lists. */
export interface EducationOverview
  extends Pick<
    CurriculumRow,
    'id' | 'agent_id' | 'domain' | 'status' | 'chosen_path' | 'created_at' | 'ratified_at'
  > {
  readonly paths: number
  /** How many modules the chosen path has, and how many of them are finished. */
  readonly modules: number
  readonly terminal: number
  readonly graduated_at: string | null
  /**
   * What a module waits for: a study that is under way, the user's approval of a step, or their choice after it has
   * failed.
   */
  readonly at: 'study' | 'approval' | 'choice' | null
  /** When it was last worked on after it was ratified. */
  readonly worked_at: string | null
}

/** Something that is missing in a curriculum: a course that only people may take, or material for a module. */
export type CurriculumGap =
  | {
      readonly kind: 'human-study-recommended'
      readonly title: string
      readonly url: string
      readonly reason: string
    }
  | { readonly path: string; readonly module: string; readonly reason: string }

export interface CurriculumModule {
  readonly id: string
  readonly curriculum_id: string
  readonly path_label: string
  readonly module_order: number
  readonly title: string
  readonly objectives_json: string
  /** 1 means on paper, and 3 supervised work in the real application. */
  readonly practice_tier: 1 | 3
  readonly assessment_design: string
  readonly threshold: string
  readonly created_at: string
  readonly sources: readonly CurriculumSource[]
}

export interface CurriculumSource {
  readonly url: string
  readonly retrieved_at: string
  readonly provenance_class: 'vendor-training-path' | 'official-vendor-docs' | 'reputable-third-party'
  readonly local_path: string
  readonly hash: string
  readonly source_type: 'tutorial' | 'workshop' | 'whitepaper' | 'course' | 'reference'
}

/**
 * An agent's attempt at a module, with the state of the workflow that carries it out. The fields are named as in the
 * table.
 */
export interface ModuleRun {
  readonly id: string
  readonly curriculum_id: string
  readonly module_id: string
  readonly workflow_id: string
  readonly run_id: string
  readonly learner_agent_id: string
  readonly hr_agent_id: string
  readonly ingestion_json: string
  readonly quiz_json: string | null
  readonly digest_json: string | null
  readonly narrow_scope_json: string | null
  readonly status: string
  readonly phase: RunPhase
  readonly created_at: string
  readonly completed_at: string | null
  readonly engineRunStatus: string
  readonly pausedTaskIds: readonly string[]
  /** The step that is under way or waits for the user. `since` says when its work has begun. */
  readonly current: { readonly taskId: string; readonly step: string; readonly since: string | null } | null
  readonly pendingDecision: { readonly taskId: string; readonly branch: string } | null
  /** Why the run isn't going on, as a sentence. */
  readonly problem: string | null
}

/** The state of a run, which is read from its stored `status`. */
export type RunPhase =
  | {
      readonly kind:
        | 'running'
        | 'quiz-passed'
        | 'quiz-failed'
        | 'inconclusive'
        | 'passed'
        | 'narrowed'
        | 'not-run'
    }
  /** The agent has failed the examination, and practices next. */
  | { readonly kind: 'failed'; readonly criterion: string }
  /** The agent has failed after this many practices. The user decides how it goes on. */
  | { readonly kind: 'exhausted'; readonly criterion: string; readonly attempts: number }
  | { readonly kind: 'superseded'; readonly by: 'retrain-all' | 'retrain-module' | 'later-run' }

/** Work for teaching that takes a while. After a failure, it stays on the list until it is begun again. */
export interface EducationWork {
  readonly id: string
  /**
   * "sourcing" looks for study material, "digest" prepares a module, "assessment" examines the agent, "remediation"
   * lets it practise, and "skill" writes its skill.
   */
  readonly kind: 'sourcing' | 'digest' | 'assessment' | 'remediation' | 'skill'
  readonly agentId: string
  readonly domain: string
  /** Null while study material is still being looked for. */
  readonly curriculumId: string | null
  readonly moduleOrder: number | null
  readonly startedAt: string
  /** What is being done now, such as "Reading pages, module 2 of 6". */
  readonly step: string
  /** Why it has failed, as a sentence; null while it is under way. */
  readonly error: string | null
}

export interface ModuleRunStart {
  readonly moduleRunId: string
  readonly workflowId: string
  readonly runId: string
  /** The stored sources. Each was checked against its hash. */
  readonly ingestion: readonly {
    readonly url: string
    readonly localPath: string
    readonly hash: string
    readonly verified: true
    readonly bytes: number
  }[]
}

/** A passage that an agent studies, from a stored page. */
export interface DigestSpan {
  readonly url: string
  readonly localPath: string
  /** Where the passage begins in the text of the page, after `normalization`. */
  readonly start: number
  readonly end: number
  readonly quote: string
  readonly normalization: string
}

export interface RubricCriterion {
  readonly name: string
  readonly description: string
  readonly maxPoints: number
}

/** The quiz at the end of a study: the questions, the answers and their grade. */
export interface QuizRecord {
  readonly questions: string | null
  readonly answers: string | null
  readonly grade: string | null
  readonly verdict: string | null
  readonly author: string
  readonly grader: string
  readonly graderNote: string
  readonly note: string
}

export interface CriterionScore {
  readonly criterion: string
  readonly points: number
  readonly maxPoints: number
}

export interface ScenarioRunResult {
  readonly moduleRunId: string
  readonly status: string
  readonly rubric: { readonly id: string; readonly version: number }
  readonly attempts: number
  readonly heldOutDecided: true
}

/** The fields are named as in the table. */
export interface ScenarioAttempt {
  readonly id: string
  readonly module_run_id: string
  readonly rubric_id: string
  readonly rubric_version: number
  readonly scenario_n: number
  readonly kind: string
  readonly author_agent_id: string
  readonly grader_agent_id: string
  readonly scenario_prompt: string
  readonly answer: string
  readonly scores_json: string
  readonly grader_reasoning: string
  readonly total: number
  readonly max: number
  readonly passed: number
  readonly created_at: string
  /**
   * Set if the user is checking the HR agent's grading with this answer. Its points and reasons are left out until the
   * user has scored it.
   */
  readonly isBlind: boolean
  /** The check of this answer that waits for the user's points. */
  readonly openCheck?: string | undefined
}

export interface GroundingProbeResult {
  readonly attemptId: string
  readonly answer: string
  readonly scores: readonly CriterionScore[]
  readonly reasoning: string
  readonly passed: boolean
}

export interface RemediationResult {
  readonly moduleRunId: string
  readonly status: string
  readonly attemptLimit: number
  readonly limitSource: string
  readonly cycles: readonly {
    readonly attempt: number
    readonly rubricId: string
    readonly rubricVersion: number
    readonly heldOutPassed: boolean
  }[]
}

/** The result if there is no real application for tier-3 practice. */
export interface Tier3NotRunReport {
  readonly status: 'NOT RUN'
  readonly reason: string
  readonly requiredToRun: readonly string[]
}

export interface NarrowedScope {
  readonly demonstrated: string
  readonly notDemonstrated: string
}

export type FailureChoice = 'retrain-all' | 'retrain-module' | 'graduate-narrowed'

export interface FailurePresentation {
  readonly moduleRunId: string
  readonly agentId: string
  readonly domain: string
  readonly moduleTitle: string
  readonly failedCriterion: string
  readonly attemptsExhausted: number
  readonly options: readonly FailureChoice[]
  readonly scopeProposal: NarrowedScope
}

export interface FailureDecisionResult {
  readonly choice: FailureChoice
  readonly status: 'retrain-all-ordered' | 'module-retrain-started' | 'graduated-narrowed'
  readonly newModuleRunId?: string
  readonly runId?: string
  readonly scope?: NarrowedScope
}

/** What the user sees when they check a grading. The grader's own scores are never in it. */
export interface SpotCheckPayload {
  readonly spotCheckId: string
  /** The agent who has answered. */
  readonly agentId: string
  readonly scenarioPrompt: string
  readonly learnerAnswer: string
  readonly rubric: {
    readonly version: number
    readonly criteria: readonly RubricCriterion[]
  }
  readonly blind: boolean
}

/** How far the user's scores agree with those of the grader. */
export interface SpotCheckAgreement {
  readonly definitions: string
  readonly perCriterion: readonly {
    readonly criterion: string
    readonly checker: number
    readonly grader: number
    readonly maxPoints: number
    readonly absDiff: number
  }[]
  readonly normalisedMAD: number
  readonly criteriaAgreeing: string
  readonly checkerVerdict: 'pass' | 'fail'
  readonly graderVerdict: 'pass' | 'fail'
  readonly verdictAgreement: boolean
  readonly threshold: number
  readonly meetsThreshold: boolean
  readonly validityNote: string
}

/** The fields are named as in the table. */
export interface SpotCheck {
  readonly id: string
  readonly module_run_id: string
  readonly attempt_id: string
  readonly rubric_id: string
  readonly rubric_version: number
  readonly blind: number
  readonly requested_under: TaperStatus['mode']
  readonly checker_scores_json: string | null
  readonly grader_scores_json: string
  readonly agreement_json: string | null
  readonly created_at: string
  readonly submitted_at: string | null
  readonly skipped_at: string | null
  readonly skip_reason: string | null
}

/** Whether the user still has to check gradings. */
export interface TaperStatus {
  readonly mode: 'required' | 'optional'
  readonly ruleFired: string
  readonly consecutiveModulesMeeting: number
  readonly modulesChecked: number
  readonly threshold: number
}

export interface ModuleStanding {
  readonly order: number
  readonly title: string
  readonly state: string
  readonly runId: string | null
  readonly terminal: boolean
  readonly kind: 'passed' | 'not-run' | 'narrowed' | 'in-progress' | 'missing'
  /** The state of the module's newest run; null if there is none. */
  readonly phase: RunPhase | null
  readonly practiceTier: CurriculumModule['practice_tier']
}

export interface GraduationReadiness {
  readonly ok: boolean
  readonly states: readonly ModuleStanding[]
  readonly blocking: readonly ModuleStanding[]
}

/** How far the user's checks agree with the HR agent's grading. */
export interface AgreementStats {
  readonly checks: number
  readonly meanNormalisedMAD?: number
  readonly verdictAgreementRate?: number
}

export interface GraduationNumbers {
  readonly rubricScore: {
    /** Null if no answer counts. */
    readonly value: number | null
    readonly basis: string
    readonly excludedDegenerateAttempts: number
    readonly exclusionReason: string
  }
  readonly humanAgreement: {
    readonly allChecks: AgreementStats
    readonly excludingDefectExposureChecks: AgreementStats
    readonly defectExposureChecks: number
    readonly defectExposureNote: string
    readonly validityNote: string
  }
  readonly postGraduationDefectRate: {
    readonly value: null
    readonly display: string
    readonly definition: string
    readonly accruesFrom: string
    readonly accrualSource: string
  }
}

export interface GraduationEvidence {
  readonly moduleRuns: readonly { readonly order: number; readonly runId: string; readonly state: string }[]
  readonly heldOutAttemptIds: readonly string[]
  readonly excludedAttemptIds: readonly string[]
  readonly rubricVersions: readonly number[]
  readonly spotCheckCount: number
}

/** A module as it was when the agent graduated. */
export interface SettledModule {
  readonly order: number
  readonly runId: string
  readonly phase: RunPhase
}

export interface GraduationResult {
  readonly graduationId: string
  readonly status: CurriculumRow['status']
  readonly scope: NarrowedScope
  readonly numbers: GraduationNumbers
  readonly evidence: GraduationEvidence
  readonly graduatedAt: string
}

export interface TrustProposal {
  readonly agentId: string
  readonly from: TrustMode
  readonly to: TrustMode
  readonly scopeNote: string
  readonly status: 'awaiting-ratification'
  readonly note: string
}

export interface GraduationBriefing {
  readonly briefingMoment: string
  readonly domain: string
  readonly status: CurriculumRow['status']
  readonly scope: NarrowedScope
  readonly numbers: GraduationNumbers
  readonly evidence: GraduationEvidence
  readonly modules: readonly SettledModule[]
  readonly authoredSkill: {
    readonly skill_id: string
    readonly install_dir: string
    /** The words and phrases by which a task is known to be on the subject. */
    readonly topics: readonly string[]
  } | null
  readonly trustProposal: TrustProposal
  readonly graduatedAt: string
}

export interface DefectRateReport {
  /** Absent before the graduation, and null until a task has run after it. */
  readonly value?: number | null
  readonly display?: string
  readonly since?: string
  readonly tasksSinceGraduation?: number
  readonly flagged?: number
}

/** What a number of modules will probably cost. Null for what hasn't been measured yet. */
export interface PathEstimate {
  readonly textComponentBasis: string
  readonly textTokensRange: { readonly low: number; readonly high: number; readonly mid: number } | null
  readonly method: string
  readonly basedOnCuTasks: number
  readonly basedOnTextDispatches: number
  readonly providersReportingUsage: string
  readonly tier3Modules: number
  readonly totalModules: number
  readonly estimatedPracticeTokens: number | null
  readonly estimatedPracticeIterations: number | null
  readonly avgTextTokensPerCall: number | null
  readonly estimatedTextTokens: number | null
  readonly estimatedTotalTokens: number | null
  readonly estimatedTotalUSD: number | null
  readonly missingComponents: readonly string[]
}

/** The estimate for all modules together, and for each path by its label. */
export interface CostEstimate extends PathEstimate {
  readonly paths: Readonly<Record<string, PathEstimate>>
}

export interface EducationRequests {
  'education:overview': () => EducationOverview[]
  /** In the order in which the work has begun. */
  'education:listWork': () => EducationWork[]
  /** Stops work that is under way, or removes failed work from the list. Answers whether there was any. */
  'education:endWork': (id: string) => boolean
  /** Uses the pages that the user gives. If there are none, the HR agent looks for some. */
  'education:generate': (
    agentId: string,
    domain: ShortText,
    pages?: readonly string[],
  ) => Curriculum | { ok: false; reason: string }
  'education:get': (id: string) => Curriculum | null
  'education:list': (agentId?: string) => CurriculumRow[]
  /** The keys of `amendedThresholds` have the form "<path label>/<module title>". */
  'education:ratify': (
    id: string,
    chosenPath: string,
    amendedThresholds?: Readonly<Record<string, string>>,
  ) => Curriculum
  'education:reject': (id: string, reason?: string) => Curriculum
  'education:runModule': (curriculumId: string, moduleOrder: number) => ModuleRunStart
  'education:moduleRunStatus': (moduleRunId: string) => ModuleRun
  'education:authorGraduationSkill': (curriculumId: string) => {
    skillId: string
    installDir: string
    spans: number
  }
  'education:proposeTrustChange': (curriculumId: string) => TrustProposal
  'education:resolveTrustProposal': (
    curriculumId: string,
    decision: 'ratify' | 'amend' | 'decline',
    amendedTo?: TrustMode,
  ) => { decision: string; before: TrustMode; after: TrustMode; changed: boolean }
  'education:graduationBriefing': (curriculumId: string) => GraduationBriefing
  'education:graduationPreconditions': (curriculumId: string) => GraduationReadiness
  'education:graduate': (curriculumId: string) => GraduationResult
  'education:declareModuleNotRun': (
    curriculumId: string,
    moduleOrder: number,
    reason: string,
  ) => { moduleRunId: string; status: string }
  'education:defectRate': (curriculumId: string) => DefectRateReport
  'education:spotCheckPayload': (id: string) => SpotCheckPayload
  'education:spotCheckSkip': (id: string, reason?: string) => { skipped: true }
  'education:spotCheckStart': (moduleRunId: string) => SpotCheckPayload
  'education:spotCheckSubmit': (
    id: string,
    scores: readonly Pick<CriterionScore, 'criterion' | 'points'>[],
  ) => { agreement: SpotCheckAgreement; graderScores: CriterionScore[]; graderReasoning: string }
  'education:taperStatus': (curriculumId: string) => TaperStatus
  'education:listSpotChecks': (curriculumId: string) => SpotCheck[]
  'education:setSpotCheckThreshold': (t: number) => { ok: true }
  'education:failurePresentation': (moduleRunId: string) => FailurePresentation
  'education:decideFailure': (
    moduleRunId: string,
    choice: FailureChoice,
    scope?: NarrowedScope,
  ) => FailureDecisionResult
  'education:runRemediation': (moduleRunId: string) => RemediationResult
  'education:runTier3Practice': (moduleRunId: string, targetApp?: string) => Tier3NotRunReport | CuStartResult
  'education:runScenarios': (moduleRunId: string) => ScenarioRunResult
  'education:attempts': (moduleRunId: string) => ScenarioAttempt[]
  'education:groundingProbe': (
    moduleRunId: string,
    mode?: 'abstain-permitted' | 'prior-permissive',
  ) => GroundingProbeResult
  'education:reviseRubric': (rubricId: string) => { rejected: false } | { rejected: true; reason: string }
  'education:recomputeEstimate': (id: string) => CostEstimate
  'education:diagPersistNoSource': (
    agentId: string,
    curriculumId: string,
  ) => { rejected: true; reason: string } | { rejected: false; error: string }
  'education:diagAssertExecutable': (
    curriculumId: string,
  ) => { allowed: true } | { allowed: false; reason: string }
}

export interface EducationPushes {
  /** Work has begun, gone on or ended, or a curriculum or one of its runs has changed. */
  'education:changed': () => void
}
