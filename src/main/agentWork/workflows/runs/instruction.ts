import type { Task, WorkflowStep } from '../../../../contract/index.ts'
import { HANDED_ON, inputOf } from '../../../../contract/tasks.ts'
import { asOutsideText, firstPart } from '../../../frame/text/index.ts'
import { nameOfStep } from './plan.ts'

/** What a step gets beside its own instruction: what started the run, or what the steps before it have said. */
export interface Handoff {
  readonly text: string
  /** Whether somebody else has written it, who may try to give orders that way. */
  readonly isFromOutside: boolean
  /** As a text alone, if that differs. */
  readonly plain?: string
  /** What it was before it was retold. */
  readonly original?: string
  /** Why a part of it ends in the middle, if one does. */
  readonly brokenOff?: string
}

export const labelledOutput = (step: WorkflowStep | undefined, output: string): string =>
  `Output from '${step ? nameOfStep(step) : 'Step ?'}':\n${output}`

/** The text of a step's task. A decision is asked for one of its labels. */
export const buildInstruction = (
  { instructionTemplate }: WorkflowStep,
  labels: readonly string[],
  handedOn: string,
): string =>
  (handedOn && handedOn + HANDED_ON) +
  instructionTemplate +
  (labels.length > 0
    ? '\n\n---\nIMPORTANT: Respond with EXACTLY one of the following on a single line — no other text, no punctuation:\n' +
      labels.join(' | ')
    : '')

/** The text of a task for models. What comes from outside is marked as data, and it is cut to `most` characters. */
export function taskTextForModel(task: Task, most = Infinity): string {
  const input = inputOf(task)
  const read =
    input.length > most ? `${firstPart(input, most)}\n…[shortened: you can hold no more of it]` : input
  return (read && task.meta.step?.isFromOutside ? asOutsideText(read) : read) + task.text.slice(input.length)
}
