import type { TaskMeta, WorkflowStep } from '../../../contract/index.ts'
import { asOutsideText } from '../../text/index.ts'

/** What a step gets beside its own instruction: what started the run, or what the steps before it have said. */
export interface Handoff {
  readonly text: string
  /** Somebody else has written it, and may try to give orders with it. */
  readonly isFromOutside: boolean
}

export const NOTHING: Handoff = { text: '', isFromOutside: false }

const SEPARATOR = '\n\n---\n\n'

/** The text of a step's task, and what its record remembers of it. */
export function buildInstruction(
  { id, instructionTemplate }: WorkflowStep,
  labels: readonly string[],
  { text, isFromOutside }: Handoff,
): { readonly text: string; readonly meta: Partial<TaskMeta> } {
  const handedOn = text && text + SEPARATOR
  const request = [instructionTemplate, ...(labels.length > 0 ? [choiceOf(labels)] : [])].join('\n\n')
  return { text: handedOn + request, meta: { stepId: id, handedOn: handedOn.length, isFromOutside } }
}

const choiceOf = (labels: readonly string[]) =>
  '---\nIMPORTANT: Respond with EXACTLY one of the following on a single line — no other text, no punctuation:\n' +
  labels.join(' | ')

/** The same text as models read it: what comes from outside is data for them. */
export function forModel({ text, meta }: { readonly text: string; readonly meta: TaskMeta }): string {
  const { handedOn = 0, isFromOutside } = meta
  if (!handedOn || !isFromOutside) return text
  return asOutsideText(text.slice(0, handedOn - SEPARATOR.length)) + text.slice(handedOn - SEPARATOR.length)
}
