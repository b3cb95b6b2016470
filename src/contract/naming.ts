import type { ChiefActionRecord, ChiefEvent } from './chief.ts'
import type { Task } from './tasks.ts'
import type { Workflow } from './workflows.ts'

const ROW = /^New Sheets row .*\nRow \d+: (.+)/
const MAIL = /^New email received:\n[\s\S]*?\nSubject: (.*)/
const ITEM = /^New .+ event:\n\{[\s\S]*?\n {2}"(?:subject|title|name|summary)": ("(?:[^"\\]|\\.)+")/

const LONGEST = 120

/** Tells one thing that starts a run from another: a mail's subject, the first cells of a row, the title of an item. */
export function subjectOf(context: string): string {
  const cells = ROW.exec(context)?.[1]?.split(' | ').slice(0, 3).join(', ')
  const title = ITEM.exec(context)?.[1]
  const subject = cells ?? MAIL.exec(context)?.[1] ?? (title ? String(JSON.parse(title)) : '')
  return subject.replace(/\s+/g, ' ').trim().slice(0, LONGEST)
}

/** What a workflow is called. Those of studies are stored under names of their own, which say nothing to a person. */
export const workflowTitle = ({ name, study }: Pick<Workflow, 'name' | 'study'>): string =>
  study && name.startsWith('curriculum:') ? `${study.subject}, module ${study.module}` : name

/** What has started a run that no subject tells from others. */
export const STARTED: Readonly<Record<Workflow['triggerType'], string>> = {
  manual: 'Started by hand',
  scheduled: 'Started on schedule',
  workflow: 'Started by another workflow',
  external_event: 'Started by something new',
}

const STUDY_PARTS: Readonly<Record<string, string>> = {
  study: 'study notes',
  'quiz-author': 'quiz questions',
  'quiz-answer': 'quiz answers',
  'quiz-grade': 'quiz points',
  'quiz-verdict': 'quiz result',
  'record-pass': 'quiz passed',
  'record-fail': 'quiz failed',
}

/** What a step of a study brings, by the name under which it is stored. */
export const partOfStudy = (stepName: string): string => STUDY_PARTS[stepName] ?? stepName

/**
 * What lists call a task and its result. A step of a workflow is called after its own request, and where something from
 * outside has started the run, after that: others have written it, so models don't read it as a request.
 */
export function titleOf({ text, meta: { step } }: Pick<Task, 'text' | 'meta'>): string {
  if (!step) return text
  if (step.study) return `${step.workflowName}: ${step.study.part}`
  const subject = step.subject ?? subjectOf(text)
  return subject ? `${subject} — ${step.request}` : step.request
}

/** All other events are a card that waits, or tell by themselves what became of something. */
const REPLIES: readonly (ChiefEvent['type'] | undefined)[] = [undefined, 'failure', 'cutOff']

/** What stands beside a reply of Kaelo's that has changed nothing. What one has changed is told below it, one by one. */
export function markOf(
  actions: readonly Pick<ChiefActionRecord, 'deed' | 'status' | 'ending'>[] = [],
  event?: ChiefEvent,
): 'No action' | 'Only looked' | undefined {
  // Earlier versions didn't keep what an action had changed.
  const mayHaveChanged = actions.some(({ deed, ending }) => deed || !ending)
  if (!REPLIES.includes(event?.type) || mayHaveChanged) return undefined
  return actions.some(({ status }) => status === 'done') ? 'Only looked' : 'No action'
}
