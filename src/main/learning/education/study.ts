/*
 * Turns one module of a curriculum into a workflow of study, quiz and verdict, and starts it.
 * Whatever can be refused is refused first; then the stored pages are read and condensed into a
 * digest, the steps are drawn around it, and the workflow is triggered. The module run is recorded
 * while the trigger hands over the run's id. From there on the steps carry the work, shared
 * between the learner and a separate HR agent.
 */
import { randomUUID } from 'node:crypto'
import type {
  Agent,
  Curriculum,
  CurriculumModule,
  ModuleRunStart,
  NewStepInput,
} from '../../../contract/index.ts'
import { isPaused } from '../../agentWork/hr/index.ts'
import {
  addStepEdge,
  addWorkflowStep,
  cancelStudies,
  createWorkflow,
  triggerWorkflow,
} from '../../agentWork/workflows/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { getHrConfig, onSwitched } from '../../frame/settings/index.ts'
import { db } from '../../frame/storage/index.ts'
import { firstPart } from '../../frame/text/index.ts'
import { getAgent } from '../../records/agents/index.ts'
import { assertExecutable, moduleAt, requireCurriculum } from './curricula.ts'
import { asList, buildExtractiveDigest, readStudyPages, type StudyDigest } from './digest.ts'
import { asStudyMaterial, requireModels } from './model.ts'
import { addModuleRun, STEP } from './moduleRuns.ts'
import { requireLearner } from './sourcing.ts'
import { type Progress, runTeachingWork } from './work.ts'

/**
 * What runModule has looked up and checked, so that the later functions need no lookups or null
 * checks of their own.
 */
interface Study {
  readonly curriculum: Curriculum
  readonly module: CurriculumModule
  readonly learner: Agent
  readonly hr: Agent
}

/** Has the agent of a curriculum study one of its modules. Answers once its steps have begun. */
export async function runModule(curriculumId: string, moduleOrder: number): Promise<ModuleRunStart> {
  // The checks from here to requireModels come before runTeachingWork, so a refusal leaves no
  // digest and no workflow behind.
  assertExecutable(curriculumId)
  const curriculum = requireCurriculum(curriculumId)
  const { chosen_path, agent_id: agentId, domain } = curriculum
  const module = moduleAt(curriculum, moduleOrder)
  if (!module) throw new ExplainedError(`No module #${moduleOrder} on ratified path '${chosen_path}'.`)
  const study = { curriculum, module, learner: requireLearner(agentId), hr: requireHr(agentId) }
  requireModels(study.learner, study.hr)
  return runTeachingWork(
    `Preparing “${module.title}” (${study.learner.name})`,
    { kind: 'digest', agentId, domain, curriculumId, moduleOrder },
    progress => begin(study, progress),
  )
}

// What has become a workflow no longer counts as work of `runTeachingWork`, which ends by itself.
onSwitched(() => {
  if (isPaused()) cancelStudies()
})

/** The HR agent, which asks and grades. It must not be the one who learns. */
function requireHr(learnerId: string): Agent {
  const { agentId } = getHrConfig()
  if (agentId === learnerId) throw new ExplainedError('HR and learner must be DISTINCT agents.')
  const hr = getAgent(agentId ?? '')
  if (hr) return hr
  throw new ExplainedError(
    'HR agent not initialized — grading requires the separate HR identity.',
    'There is no HR agent yet, who asks and grades. An empty conversation with Kaelo offers to set one up.',
  )
}

async function begin(study: Study, { signal, tell }: Progress): Promise<ModuleRunStart> {
  const { curriculum, module, learner, hr } = study
  tell('Checking the stored pages')
  const { pages, ingestion } = await readStudyPages(module.sources)
  tell('Choosing what to study')
  const objectives: string[] = JSON.parse(module.objectives_json)
  // Made before the run exists, because the digest is already built under this id. addModuleRun
  // has to store the same one.
  const moduleRunId = randomUUID()
  const digest = await buildExtractiveDigest(
    pages,
    objectives,
    module.title,
    { hr, learner, moduleRunId },
    signal,
  )
  // The last look at the signal. Stopping up to here leaves no workflow behind; after it,
  // drawStudy stores one.
  signal.throwIfAborted()

  const workflowId = drawStudy(study, objectives, digest)
  const answer = triggerWorkflow(workflowId, 'manual', null, runId => {
    // The digest's text isn't kept with the run. It stands in the instructions of the steps that
    // drawStudy has written.
    const { spans, proposed, dropped } = digest
    addModuleRun({
      id: moduleRunId,
      curriculum_id: curriculum.id,
      module_id: module.id,
      workflow_id: workflowId,
      run_id: runId,
      learner_agent_id: learner.id,
      hr_agent_id: hr.id,
      ingestion_json: JSON.stringify(ingestion),
      digest_json: JSON.stringify({ spans, proposed, dropped }),
    })
  })
  if (!answer.ok) throw new ExplainedError(`Workflow trigger failed: ${answer.error}`)
  const { runId } = answer
  // Shortened for the log alone; the caller gets the whole ids.
  const [run, workflow, started, student, teacher] = [moduleRunId, workflowId, runId, learner.id, hr.id].map(
    id => id.slice(0, 8),
  )
  console.log(
    `[Edu] module run ${run} started — module "${module.title}", workflow ${workflow}, run ${started}, learner ${student}, HR ${teacher}`,
  )
  return { moduleRunId, workflowId, runId, ingestion }
}

/** Study, quiz and verdict as a workflow: so the user sees each step, and approves it where they supervise its agent. */
function drawStudy(study: Study, objectives: readonly string[], digest: StudyDigest): string {
  const { curriculum, module, learner, hr } = study
  // The workflow is created as active, so its steps and ways must be stored with it or not at all.
  // Otherwise a failure halfway would leave an active workflow that lacks some of them.
  return db.transaction(() => {
    const { id: workflowId } = createWorkflow({
      name: `curriculum:${curriculum.id.slice(0, 8)}:m${module.module_order}`,
      description: `Track B module "${module.title}" (${curriculum.chosen_path})`,
      status: 'active',
      study: { subject: curriculum.domain, module: module.module_order, learner: learner.name },
    })
    const step = (
      stepOrder: number,
      name: string,
      { id: agentId }: Agent,
      instructionTemplate: string,
      nodeType: NewStepInput['nodeType'] = 'action',
    ) =>
      addWorkflowStep({
        workflowId,
        stepOrder,
        name,
        agentId,
        instructionTemplate,
        outputType: 'None',
        nodeType,
      }).id
    // A way without a label is taken regardless of any verdict; only the two that leave the
    // decision have one.
    const way = (fromStepId: string, toStepId: string, branchLabel: string | null = null) =>
      addStepEdge({ fromStepId, toStepId, branchLabel })

    // Among the learner's steps, only this one contains the study material. The quiz is then
    // answered from the notes that it yields.
    const learn = step(1, 'study', learner, studyPrompt(module.title, objectives, digest))
    // The orders of the steps from here on come from STEP, which belongs to moduleRuns.ts, so that
    // both use the same numbers.
    const questions = step(STEP.questions, 'quiz-author', hr, quizPrompt(module.title, digest))
    const answers = step(STEP.answers, 'quiz-answer', learner, answerPrompt(module.title))
    const grade = step(STEP.grade, 'quiz-grade', hr, gradePrompt(module.title, learner, hr, digest))
    // Its instruction asks for “pass” or “fail”, the same words that label the two ways out below.
    // Change them together.
    const verdict = step(
      STEP.verdict,
      'quiz-verdict',
      hr,
      'The grading above ends with a SCORE line. If the score is 3/4 or higher the verdict is pass, otherwise fail.',
      'decision',
    )
    const passed = step(STEP.pass, 'record-pass', hr, 'State in one line: quiz hygiene gate passed.')
    const failed = step(
      STEP.fail,
      'record-fail',
      hr,
      'State in one line: quiz hygiene gate failed — module did not land.',
    )
    // The main line runs from study through questions, answers and grade to the verdict, and then
    // to one of the two records. The extra ways hand earlier results to later steps.
    way(learn, questions)
    // The learner's notes are at hand when it answers, and the questions when HR grades.
    way(learn, answers)
    way(questions, answers)
    way(questions, grade)
    way(answers, grade)
    way(grade, verdict)
    // Three right answers of four lead to record-pass, two to record-fail.
    way(verdict, passed, 'pass')
    way(verdict, failed, 'fail')
    return workflowId
  })
}

/**
 * The only prompt that holds the digest in full. Those for the quiz and for grading take just its
 * first part.
 */
const studyPrompt = (title: string, objectives: readonly string[], { digestText }: StudyDigest) => `\
${title}

Learning objectives:
${asList(objectives)}

STUDY MATERIAL (retrieved and stored at ratification — this is your ONLY source):
${asStudyMaterial(digestText)}

Write concise study notes: key facts, procedures and terms, organised by objective. Use only this material.`

/**
 * The number of questions is also written into gradePrompt (“n of 4”) and into the verdict's
 * instruction (“3/4”), so it can't be changed here alone.
 */
const quizPrompt = (title: string, { digestText }: StudyDigest) => `\
You are the HR (education) agent. Write a quiz of exactly 4 short factual questions for the module "${title}", drawn only from the stored material below. Output only the 4 numbered questions.
The quiz is a HYGIENE GATE: it checks that the module landed. It is not the graduation criterion.

${asStudyMaterial(firstPart(digestText, 8000))}`

/**
 * Holds no material itself. What it says stands above reaches the step over the ways from study
 * and quiz-author.
 */
const answerPrompt = (title: string) =>
  `Answer the quiz questions above from your study of the module "${title}". Your study notes stand above, too. Answer each numbered question in 1-3 sentences.`

/**
 * Names both agents, so that the closing line says who graded whom. The verdict step reads the
 * score from the end of this answer, which is why the form of that line is fixed.
 */
const gradePrompt = (title: string, learner: Agent, hr: Agent, { digestText }: StudyDigest) => `\
You are ${hr.name}, the HR agent, grading ${learner.name}'s quiz answers (hygiene gate) for module "${title}". The questions and ${learner.name}'s answers are above. Reference material:

${asStudyMaterial(firstPart(digestText, 6000))}

Grade each numbered answer correct or incorrect, with one line of reasoning. Then end with a line exactly of this form:
${hr.name} graded ${learner.name}'s answers: n of 4
3 or more correct is a pass.`
