import type { Agent, PlatformStepConfig, Task, WorkflowStep } from '../../../../contract/index.ts'
import { inputOf, plainInputOf, requestOf } from '../../../../contract/tasks.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { firstPart } from '../../../frame/text/index.ts'
import { inLine } from '../../../frame/work/index.ts'
import { getTask } from '../../../records/tasks/index.ts'
import { getPlatformCredential, isInBin } from '../../../services/connections/index.ts'
import { type Change, carryOutJob } from '../../serviceActions/index.ts'
import { noteMade } from '../events/own.ts'
import { getWorkflowRun } from '../store/runs.ts'
import { getWorkflowStep, updateWorkflowStep } from '../store/steps.ts'
import { noConnectionSentence } from './lacks.ts'
import type { Run } from './live.ts'
import type { Work } from './work.ts'

/** Acts in a service as the step is set up, which is also the user's word that its agent may. */
export async function executePlatformActionStep(
  run: Run,
  step: WorkflowStep,
  agent: Agent,
  task: Task,
  signal: AbortSignal,
): Promise<Work> {
  const { workflowName, origin } = run
  const actAs = async (config: PlatformStepConfig) => {
    signal.throwIfAborted()
    const { platformId, platformCredentialId: credentialId, capabilityId, targetResourceId } = config
    if (!platformId || !credentialId) {
      throw new ExplainedError('This step doesn’t say where it acts. Choose an account and an action in it.')
    }
    if (!getPlatformCredential(credentialId)) throw new ExplainedError(noConnectionSentence(step))
    if (writesIntoFile(config) && (await isInBin(credentialId, idIn(targetResourceId), signal))) {
      throw new ExplainedError(
        'The file into which this step writes lies in the bin of Google Drive. Restore it there, or clear “Target Resource ID” in the step’s settings: then it makes a new one.',
      )
    }
    const [request, input, plain] = [requestOf(task), inputOf(task), plainInputOf(task)]
    const { brokenOff, isFromOutside } = task.meta.step ?? {}
    const whyAgain = brokenOff && `A text that it uses is incomplete: ${brokenOff}`
    const job = {
      agent,
      taskId: task.id,
      platformId,
      credentialId,
      request,
      input,
      isOwnText: isFromOutside === false,
      plain,
      whyAgain,
      isStep: true,
    }
    const onChange = (change: Change) => noteMade(run, credentialId, change)
    const { result, createdId, refusal, isWaiting } = await carryOutJob(
      {
        ...job,
        origin: originOf(run, input),
        run: { workflowName, ...origin },
        capabilityId,
        targetResourceId,
        onChange,
      },
      signal,
    )
    // Without an error, the next steps would believe that it was done.
    if (refusal) throw new ExplainedError(refusal.sentence)
    if (createdId) pin(step.id, createdId)
    return { result, isWaiting, cutOff: getTask(task.id)?.meta.cutOff }
  }
  const config = step.stepConfig ?? {}
  if (!mayCreate(config)) return actAs(config)
  // If several runs do this at once, only the first creates something, and the others change that.
  return inLine(`step ${step.id}`, () => actAs(getWorkflowStep(step.id)?.stepConfig ?? config))
}

const LONGEST_HEAD = 1500

/** What has started the run, without a mail's text. The first steps have it as their input. */
function originOf({ id }: Run, input: string): string | undefined {
  const context = getWorkflowRun(id)?.triggerContext
  if (!context || context === input) return undefined
  return firstPart(context.split('\n\n', 1)[0] ?? '', LONGEST_HEAD)
}

/** Reading goes on as long as the file is there. */
const writesIntoFile = ({ platformId = '', capabilityId = '', targetResourceId }: PlatformStepConfig) =>
  Boolean(targetResourceId) &&
  ['google_docs', 'google_sheets', 'google_slides'].includes(platformId) &&
  !capabilityId.endsWith('.get')

/** Users can also have entered a file's address. */
const idIn = (target = '') => /\/d\/([\w-]+)/.exec(target)?.[1] ?? target

const mayCreate = ({ platformId = '', capabilityId = '', targetResourceId }: PlatformStepConfig) =>
  !targetResourceId &&
  ['google_docs', 'google_sheets'].includes(platformId) &&
  (!capabilityId || capabilityId.endsWith('.create'))

/** Stores the target for later runs, unless the user has chosen another one meanwhile. */
function pin(stepId: string, targetResourceId: string): void {
  const { stepConfig } = getWorkflowStep(stepId) ?? {}
  if (!stepConfig || stepConfig.targetResourceId) return
  updateWorkflowStep(stepId, { stepConfig: { ...stepConfig, targetResourceId } })
  console.log(`[Workflow] Pinned resource ${targetResourceId} to step ${stepId}`)
}
