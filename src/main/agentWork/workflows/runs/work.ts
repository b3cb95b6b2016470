import { basename } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import type { Agent, Task, TaskPatch, WorkflowStep } from '../../../../contract/index.ts'
import { inputOf, requestOf } from '../../../../contract/tasks.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { inLine } from '../../../frame/work/index.ts'
import {
  answerWithFailover,
  type ChatMessage,
  type ModelRequest,
  type ProviderAdapter,
} from '../../../models/asking/index.ts'
import { withOpenAddresses } from '../../../services/links/index.ts'
import {
  broadcastStreamChunk,
  keepWritten,
  recordSearch,
  requestForTask,
  shortener,
  storeArtifact,
  whyCutOff,
  withCutOff,
} from '../../dispatch/index.ts'
import { drawPicture } from '../../media/index.ts'
import { taskTextForModel } from './instruction.ts'
import { agentsWhoseWorkIsShown, consentFor, type Run } from './live.ts'
import { labelsOf, nameOfStep, resolveDecisionBranch } from './plan.ts'
import { executePlatformActionStep } from './platformAction.ts'

/** What a step's work has come to. */
export interface Work extends Pick<TaskPatch, 'artifactPath'> {
  readonly result: string
  /** Why the result is incomplete; absent if it isn't. */
  readonly cutOff?: string
  /** As `cutOff`, where the answer itself ends in the middle. */
  readonly brokenOff?: string
  /** Set if the user has to approve a change before the work can go on. */
  readonly isWaiting?: boolean
}

/** Whether the step's result is what a service has answered. */
export const isFromService = ({ outputType, stepConfig }: WorkflowStep): boolean =>
  outputType === 'PlatformAction' && stepConfig !== null

/** Does what a step asks for. Only pictures are made as such: sound and film come as their words. */
export async function workOnStep(
  run: Run,
  step: WorkflowStep,
  agent: Agent,
  task: Task,
  signal: AbortSignal,
): Promise<Work> {
  if (step.outputType === 'Image') return executeImageStep(agent, task, signal)
  if (isFromService(step)) return executePlatformActionStep(run, step, agent, task, signal)
  return executeTextStep(run, step, agent, task, signal)
}

async function executeTextStep(
  run: Run,
  step: WorkflowStep,
  agent: Agent,
  task: Task,
  signal: AbortSignal,
): Promise<Work> {
  const { id: taskId } = task
  const labels = labelsOf(run.plan, step)
  if (step.nodeType === 'decision' && labels.length === 0) {
    throw new ExplainedError(
      `“${nameOfStep(step)}” has nothing to decide between. Give it a branch with a label for each answer, and save it.`,
    )
  }
  const text = requestOf(task)
  let written = ''
  let cutOff: string | undefined
  let answering: { adapter: ProviderAdapter; model: string } | undefined
  /** The pages that a search of the web has found. */
  let found: readonly string[] | undefined
  const request = requestForTask(agent, taskId, text, taskTextForModel(task))
  const startAnew = () => {
    written = ''
    cutOff = undefined
    broadcastStreamChunk(taskId, '\n\n', false)
  }
  const whole = inputOf(task).length
  let read = whole
  const withoutNotes = shortener(agent, taskId, text)
  function shorten(asked: ModelRequest): ModelRequest | undefined {
    const shorter = withoutNotes(asked)
    if (shorter || read < 2 * LEAST_READ) return shorter
    read = Math.floor(read / 2)
    const [, ...later] = asked.messages
    return { ...asked, messages: [{ role: 'user', content: taskTextForModel(task, read) }, ...later] }
  }
  const ask = (messages: readonly ChatMessage[]) =>
    answerWithFailover(
      'text',
      {
        ...request,
        messages,
        onCutOff(limit, why) {
          cutOff = whyCutOff(why, limit)
        },
        onOtherModel(model) {
          if (answering) answering = { ...answering, model }
        },
        onSearched(pages) {
          found = pages
          recordSearch(taskId)
        },
      },
      {
        caller: `workflowEngine:${agent.id.slice(0, 8)}`,
        agent,
        shows: agentsWhoseWorkIsShown(run, agent),
        signal,
        shorten,
        prefersDefaultModel: true,
        ...consentFor(run),
        onProvider(adapter, model) {
          answering = { adapter, model }
          read = whole
        },
        onText(piece) {
          written += piece
          keepWritten(taskId, written)
          broadcastStreamChunk(taskId, piece, false)
        },
        onNewAnswer: startAnew,
      },
    )
  let result = await ask(request.messages)
  // Small models like to add an explanation or a full stop, so they are asked again.
  if (labels.length > 0 && !resolveDecisionBranch(result, labels)) {
    startAnew()
    const said = { role: 'assistant', content: result } as const
    result = await ask([...request.messages, said, { role: 'user', content: onlyOneOf(labels) }])
  }
  if (found || task.meta.step?.isFromOutside) {
    const now = [inputOf(task), (found ?? []).join('\n')]
    result = withOpenAddresses(result, { fromUser: [text], now, before: [] })
  }
  // Storing takes a while, and many steps can end at the same time. Other requests are answered in between.
  await inLine('ended steps', () => setImmediate())
  signal.throwIfAborted()
  const brokenOff = cutOff
  if (read < whole) cutOff ??= whyPartly(read)
  const artifactPath =
    answering &&
    storeArtifact(
      { taskId, agent, text: task.text, ...answering },
      withCutOff(result, cutOff),
      new Date().toISOString(),
    )
  return { result, cutOff, brokenOff, artifactPath }
}

/** How much of its input a model has to read at least. It can't work with less. */
const LEAST_READ = 2000

const whyPartly = (read: number): string =>
  `The model holds no more than the first ${read.toLocaleString('en')} characters of what this step was given, and the rest ` +
  'wasn’t read. Choose a model that holds more.'

const onlyOneOf = (labels: readonly string[]): string =>
  `This answer can't be used. Repeat your choice as EXACTLY one of these, without any other word or character:\n${labels.join('\n')}`

async function executeImageStep(agent: Agent, task: Task, signal: AbortSignal): Promise<Work> {
  const artifactPath = await drawPicture(agent, task, signal)
  const result = `[Generated image: ${basename(artifactPath)}]`
  broadcastStreamChunk(task.id, result, false)
  return { result, artifactPath }
}
