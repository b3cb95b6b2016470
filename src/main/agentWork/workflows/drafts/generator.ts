import type {
  GeneratorContext,
  PlanSummary,
  SufficiencyResult,
  WorkflowDraft,
} from '../../../../contract/index.ts'
import { fold, isMentioned, wordsOf } from '../../../frame/text/index.ts'
import { objectIn } from '../../../models/asking/index.ts'
import { listAgents } from '../../../records/agents/index.ts'
import { listUsableConnections } from '../../../services/connections/index.ts'
import { listWorkflows } from '../store/workflows.ts'
import { textInAnswer, textsIn } from './answers.ts'
import { askWithCorrection, callModel, type Visit } from './asking.ts'
import { draftIn } from './draft.ts'
import { planIn } from './plan.ts'
import { draftPrompt, planPrompt, sufficiencyPrompt } from './prompts.ts'
import { isSeed, workflowsStartedBySeed } from './seed.ts'

/** What a workflow may be made of: the user's own agents, what is connected, and the names of other workflows. */
export async function buildGeneratorContext(workspaceId: string): Promise<GeneratorContext> {
  return {
    agents: listAgents(workspaceId)
      .filter(({ privilegedRoles }) => privilegedRoles.length === 0)
      .map(({ id, name, icon, role }) => ({
        id,
        name,
        icon,
        role: role.jobTitle,
        expertiseTags: role.expertiseTags,
      })),
    platforms: await listUsableConnections(workspaceId),
    workflowNames: listWorkflows().flatMap(({ name, study }) => (study ? [] : [name])),
  }
}

/** The same, with the workflows first that the brief names: a model isn't told of all. */
function namedFirst(context: GeneratorContext, brief: string): GeneratorContext {
  const text = fold(brief)
  const named = (name: string) => {
    const words = wordsOf(fold(name))
    return words.filter(word => isMentioned(word, text)).length / Math.max(1, words.length)
  }
  const scored = context.workflowNames.map(name => ({ name, score: named(name) }))
  return { ...context, workflowNames: scored.toSorted((a, b) => b.score - a.score).map(({ name }) => name) }
}

/** Whether a workflow can be made of the brief, or what the user has to be asked first. */
export async function checkSufficiency(
  brief: string,
  context: GeneratorContext,
  visit: Visit,
): Promise<SufficiencyResult> {
  const asked = { role: 'user', content: `WORKFLOW DESCRIPTION:\n${brief}` } as const
  const given = objectIn(await callModel(sufficiencyPrompt(namedFirst(context, brief)), [asked], 2048, visit))
  if (typeof given === 'string') return { sufficient: true, questions: [] }
  return {
    sufficient: textInAnswer(given.sufficient) === 'true',
    questions: [...new Set(textsIn(given.questions))].slice(0, 3),
  }
}

/** A plan for the user to agree to, before the workflow is built. */
export const generatePlanSummary = (
  brief: string,
  context: GeneratorContext,
  visit: Visit,
): Promise<PlanSummary> =>
  askWithCorrection(
    {
      who: 'Plan summarizer',
      wanted: 'a plan',
      systemPrompt: planPrompt(namedFirst(context, brief)),
      brief,
      maxTokens: 2048,
      read: given => planIn(given, context),
    },
    visit,
  )

export async function generateDraft(
  brief: string,
  context: GeneratorContext,
  visit: Visit,
): Promise<WorkflowDraft> {
  const draft = await askWithCorrection(
    {
      who: 'Workflow architect',
      wanted: 'a workflow',
      systemPrompt: draftPrompt(namedFirst(context, brief), isSeed(brief)),
      brief,
      maxTokens: 4096,
      read: given => draftIn(given, context),
    },
    visit,
  )
  const lost = workflowsStartedBySeed(brief).map(
    name => `The connection to the workflow "${name}" is not in the draft: draw it again`,
  )
  return { ...draft, unresolved: [...draft.unresolved, ...lost] }
}
