import type {
  DraftStep,
  GeneratorContext,
  NewWorkflowInput,
  PersistedDraft,
  PlatformStepConfig,
  WorkflowDraft,
  WorkflowStep,
} from '../../../../contract/index.ts'
import { alternativeJoins } from '../../../../contract/joins.ts'
import { SUITE_APP_TO_SERVICE } from '../../../../contract/platforms.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { db } from '../../../frame/storage/index.ts'
import { fold } from '../../../frame/text/index.ts'
import { computeNextRunAt } from '../schedule.ts'
import { addStepEdge } from '../store/edges.ts'
import { addWorkflowStep, clearDraftSteps, getWorkflowSteps } from '../store/steps.ts'
import { createWorkflow, getWorkflow, updateWorkflow } from '../store/workflows.ts'
import { restoreCutInstruction } from './seed.ts'
import { edgesOf, waysOfDraft } from './ways.ts'

/** The distance between two steps, in pixels. */
const DOWN = 200

export const persistDraft = (
  name: string,
  generationBrief: string,
  draft: WorkflowDraft,
  context: GeneratorContext,
): PersistedDraft => createFrom(draft, context, { name, generationBrief, source: 'generated' }, [])

/** Stores the draft as a new workflow, and leaves the original as it is. */
export const persistFork = (
  originalId: string,
  name: string,
  generationBrief: string,
  draft: WorkflowDraft,
  context: GeneratorContext,
): PersistedDraft =>
  createFrom(
    draft,
    context,
    { name, generationBrief, source: 'enhanced', forkedFromWorkflowId: originalId },
    getWorkflowSteps(originalId),
  )

/** Puts new steps into a draft, which keeps its trigger. */
export const persistEnhancedDraft = (
  workflowId: string,
  name: string,
  generationBrief: string,
  draft: WorkflowDraft,
  context: GeneratorContext,
): PersistedDraft =>
  db.transaction(() => {
    if (getWorkflow(workflowId)?.status !== 'draft') {
      throw new ExplainedError('This workflow is no draft any more, so its steps stay as they are.')
    }
    const before = getWorkflowSteps(workflowId)
    clearDraftSteps(workflowId)
    updateWorkflow(workflowId, { name, generationBrief, source: 'enhanced' })
    return addSteps(workflowId, draft, context, before)
  })

const createFrom = (
  draft: WorkflowDraft,
  context: GeneratorContext,
  input: NewWorkflowInput,
  before: readonly WorkflowStep[],
): PersistedDraft =>
  db.transaction(() => {
    const { type: triggerType, scheduleCron } = draft.trigger
    const { id } = createWorkflow({ ...input, status: 'draft', triggerType, scheduleCron })
    const next = triggerType === 'scheduled' && computeNextRunAt(scheduleCron ?? '')
    if (next) updateWorkflow(id, { nextRunAt: next.toISOString() })
    return addSteps(id, draft, context, before)
  })

function addSteps(
  workflowId: string,
  { steps }: WorkflowDraft,
  context: GeneratorContext,
  before: readonly WorkflowStep[],
): PersistedDraft {
  const ways = waysOfDraft(steps)
  const alternatives = alternativeJoins(edgesOf(ways))
  const left = new Set(before)
  const stepIds = steps.map((step, index) => {
    const { name, nodeType, storeToMemory, platformCapabilityName, _suiteProductMissing } = step
    const same = before.filter(each => isKept(step, each, before))
    // Of two that read the same, each goes on acting where it did. A further copy acts where the first one does.
    const kept = same.find(each => left.has(each)) ?? same[0]
    if (kept) left.delete(kept)
    const stepConfig = withTarget(configOf(step, context), kept?.stepConfig ?? null)
    const { id } = addWorkflowStep({
      workflowId,
      name,
      stepOrder: index + 1,
      // A suggestion. The user has to choose the agent.
      agentId: step.agentId ?? kept?.agentId ?? context.agents[0]?.id ?? '',
      agentSuggested: true,
      instructionTemplate: restoreCutInstruction(step, before),
      outputType: stepConfig ? 'PlatformAction' : kept && !isMedia(step) ? kept.outputType : step.outputType,
      nodeType,
      joinMode: alternatives.has(String(index + 1)) ? 'any' : 'all',
      storeToMemory: storeToMemory || kept?.storeToMemory,
      canvasX: 300,
      canvasY: DOWN * (index + 1),
      stepConfig,
      capabilitySuggested: platformCapabilityName !== null || _suiteProductMissing === true,
    })
    return id
  })
  for (const { from, to, label: branchLabel } of ways) {
    const [fromStepId = '', toStepId = null] = [stepIds[from - 1], stepIds[to - 1]]
    if (toStepId || branchLabel) addStepEdge({ fromStepId, toStepId, branchLabel })
  }
  return { workflowId, stepIds }
}

/** Whether the model has kept a step as it was. It hasn't seen where that acts, nor what comes of it. */
const isKept = (step: DraftStep, each: WorkflowStep, before: readonly WorkflowStep[]): boolean =>
  fold(each.name) === fold(step.name) &&
  fold(each.instructionTemplate) === fold(restoreCutInstruction(step, before)) &&
  each.nodeType === step.nodeType

/** Models can name the account and the action of a step that they keep. What it is done to they haven't seen. */
function withTarget(
  chosen: PlatformStepConfig | null,
  kept: PlatformStepConfig | null,
): PlatformStepConfig | null {
  if (!chosen || !kept) return chosen ?? kept
  const isSame =
    chosen.platformCredentialId === kept.platformCredentialId &&
    chosen.platformId === kept.platformId &&
    (!chosen.capabilityId || !kept.capabilityId || chosen.capabilityId === kept.capabilityId)
  return isSame ? { ...chosen, ...kept } : chosen
}

/** A mere text is what models say where they know of nothing else. A picture is what the user has just asked for. */
const isMedia = ({ outputType }: DraftStep): boolean => /^(Image|Audio|Video)$/.test(outputType)

function configOf(
  { platformCredentialId, platformCapabilityName, platformProductName }: DraftStep,
  { platforms }: GeneratorContext,
): PlatformStepConfig | null {
  const platform = platforms.find(({ credentialId }) => credentialId === platformCredentialId)
  if (!platform) return null
  const { credentialId, platformId, suiteApps } = platform
  return {
    platformCredentialId: credentialId,
    capabilityId: platformCapabilityName ?? undefined,
    platformId: suiteApps ? SUITE_APP_TO_SERVICE[platformId]?.[platformProductName ?? ''] : platformId,
  }
}
