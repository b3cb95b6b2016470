import type { StepEdge, WorkflowStep } from '../../../../contract/index.ts'
import { withOtherAnswers } from '../../../../contract/lines.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { DEFAULT_WS_ID } from '../../../frame/storage/index.ts'
import { firstPart, fold } from '../../../frame/text/index.ts'
import { type Author, getAuthor, listAuthors } from '../../../records/agents/index.ts'
import { planOf, stepById } from '../runs/plan.ts'
import { listWorkflowEdges } from '../store/edges.ts'
import { getWorkflowSteps } from '../store/steps.ts'
import { getWorkflow } from '../store/workflows.ts'

const TITLE = 'CURRENT WORKFLOW STRUCTURE (this is the workflow to enhance):'
const SHOWN = 150

/** An existing workflow as text, to stand before what the user wants changed. */
export function serializeWorkflowSeed(workflowId: string): string {
  const workflow = getWorkflow(workflowId)
  if (!workflow) throw new ExplainedError(`Workflow ${workflowId} not found`)
  const { name, triggerType, scheduleCron } = workflow
  const all = getWorkflowSteps(workflowId)
  const edges = withOtherAnswers(listWorkflowEdges(workflowId, all))
  // What isn't connected isn't to run in a copy, either. A draft is changed itself, and would lose it.
  const plan = planOf(all, edges)
  const steps = all.filter(({ id }) => workflow.status === 'draft' || stepById(plan, id))
  return [
    TITLE,
    `Name: ${name}`,
    `Trigger: ${triggerType}${scheduleCron ? ` (${scheduleCron})` : ''}`,
    '',
    'Steps:',
    ...steps.flatMap((step, index) => {
      const { agentId, instructionTemplate: instruction, nodeType } = step
      const agent = getAuthor(agentId)?.name ?? `(agent ${agentId})`
      return [
        `${index + 1}. ${step.name} [${nodeType}] — Agent: ${agent}`,
        `   Instruction: ${firstPart(instruction, SHOWN)}${instruction.length > SHOWN ? '…' : ''}`,
        ...waysFrom(
          step,
          edges.filter(edge => edge.fromStepId === step.id),
          steps,
        ),
      ]
    }),
  ].join('\n')
}

function waysFrom(
  { nodeType }: WorkflowStep,
  edges: readonly StepEdge[],
  steps: readonly WorkflowStep[],
): string[] {
  const targetOf = ({ toStepId, toWorkflowId }: StepEdge) => {
    if (toWorkflowId) return `cross-workflow: "${getWorkflow(toWorkflowId)?.name ?? toWorkflowId}"`
    const index = steps.findIndex(({ id }) => id === toStepId)
    if (toStepId) return `Step ${index < 0 ? '?' : index + 1}: ${steps[index]?.name ?? '(step)'}`
    return '(end)'
  }
  if (nodeType === 'decision') {
    const answers = edges.filter(edge => edge.branchLabel || !edge.inOrder)
    const branches = answers.map(edge => `     - "${edge.branchLabel || '(unlabeled)'}" → ${targetOf(edge)}`)
    return branches.length > 0 ? ['   Branches:', ...branches] : []
  }
  const [first] = edges
  return first && (first.toStepId || first.toWorkflowId) ? [`   → ${targetOf(first)}`] : []
}

/** Those whose steps a text for a model shows. */
export const agentsIn = (text: string): Author[] => {
  const names = [...text.matchAll(/^\d+\. .* \[\w+\] — Agent: (.+)$/gm)].map(([, name]) => name)
  return names.length > 0 ? listAuthors(DEFAULT_WS_ID).filter(({ name }) => names.includes(name)) : []
}

export const isSeed = (brief: string): boolean => brief.startsWith(TITLE)

/** The names of workflows that the one in the brief starts. A draft can't express that. */
export const workflowsStartedBySeed = (brief: string): string[] =>
  isSeed(brief) ? [...brief.matchAll(/→ cross-workflow: "(.+)"$/gm)].map(([, name]) => name ?? '') : []

/** The whole instruction of a step that the model has kept. It has only seen the beginning of long ones. */
export function restoreCutInstruction(
  { name, instructionTemplate: written }: Pick<WorkflowStep, 'name' | 'instructionTemplate'>,
  before: readonly WorkflowStep[],
): string {
  const start = fold(written.replace(/(…|\.\.\.)$/, ''))
  if (!start || start === fold(written)) return written
  const meant = before.filter(
    ({ instructionTemplate: whole }) => whole.length > SHOWN && fold(whole).startsWith(start),
  )
  const step = meant.find(each => fold(each.name) === fold(name)) ?? meant[0]
  return step?.instructionTemplate ?? written
}
