import type { ChiefActionRecord, ChiefEvent } from './chief.ts'
import type { Task } from './tasks.ts'
import type { Workflow } from './workflows.ts'

const ROW = /^New Sheets row .*\nRow \d+: (.+)/
const MAIL = /^New email received:\n[\s\S]*?\nSubject: (.*)/
const ITEM = /^New .+ event:\n\{[\s\S]*?\n {2}"(?:subject|title|name|summary)": ("(?:[^"\\]|\\.)+")/

const MAIL_SENDER = /^New email received:\nFrom: (.*)/
const ITEM_SENDER = /^New .+ event:\n\{[\s\S]*?\n {2}"from": ("(?:[^"\\]|\\.)+"|\{\n[\s\S]*?\n {2}\})/

const LONGEST = 120
const inShort = (text: string): string => text.replace(/\s+/g, ' ').trim().slice(0, LONGEST)

/**
 * Something short that tells runs apart by what has started them: a mail's subject, the first cells of a row, or the
 * title of an entry.
 */
export function subjectOf(context: string): string {
  const cells = ROW.exec(context)?.[1]?.split(' | ').slice(0, 3).join(', ')
  const title = ITEM.exec(context)?.[1]
  const subject = cells ?? MAIL.exec(context)?.[1] ?? (title ? String(JSON.parse(title)) : '')
  return inShort(subject)
}

/** Who has written the mail that has started a run, as it says itself: several can have the same subject. */
export function senderOf(context: string): string {
  const from = ITEM_SENDER.exec(context)?.[1]
  return inShort(from ? textsIn(JSON.parse(from)).join(' ') : (MAIL_SENDER.exec(context)?.[1] ?? ''))
}

const textsIn = (value: unknown): string[] =>
  typeof value === 'string' ? [value] : Object.values(Object(value)).flatMap(textsIn)

/** What has started a run, for people. It is in quotes, since a stranger can have written it. */
export const nameOfOrigin = ({ subject, sender }: { subject?: string; sender?: string }): string =>
  [subject && `“${subject}”`, sender && `from “${sender}”`].filter(Boolean).join(' ')

/** A workflow's name for people. Studies are workflows with technical names. */
export const workflowTitle = ({ name, study }: Pick<Workflow, 'name' | 'study'>): string =>
  study && name.startsWith('curriculum:') ? `${study.subject}, module ${study.module}` : name

/** What is learnt in a study, from its title; nothing if another workflow is called so. */
export const subjectOfStudy = (title: string): string | undefined => /^(.+), module \d+$/s.exec(title)?.[1]

/** Says how a run was started, if it has no subject. */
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

/** What a step of a study produces, by its stored name. */
export const partOfStudy = (stepName: string): string => STUDY_PARTS[stepName] ?? stepName

/**
 * The title of a task and its result in lists. A workflow's step is named after its own request and what has started
 * its run. Others may have written the latter, so models must not read this title as a request.
 */
export function titleOf({ text, meta: { step } }: Pick<Task, 'text' | 'meta'>): string {
  if (!step) return text
  if (step.study) return `${step.workflowName}: ${step.study.part}`
  const { name = step.request, subject = subjectOf(text) } = step
  return subject ? `${subject} — ${name}` : name
}

/** The events that come with a reply. All others are cards, or say themselves what has happened. */
const REPLIES: readonly (ChiefEvent['type'] | undefined)[] = [undefined, 'failure', 'cutOff']

/** The mark beside a reply that has changed nothing. If it has changed something, that is listed below it. */
export function markOf(
  actions: readonly Pick<ChiefActionRecord, 'deed' | 'status' | 'ending'>[] = [],
  event?: ChiefEvent,
): 'No action' | 'Only looked' | undefined {
  // Earlier versions didn't store what an action had changed, so it may have.
  const mayHaveChanged = actions.some(({ deed, ending }) => deed || !ending)
  if (!REPLIES.includes(event?.type) || mayHaveChanged) return undefined
  return actions.some(({ status }) => status === 'done') ? 'Only looked' : 'No action'
}

/**
 * The mark beside one task that is done, or several: what has come of it, whatever their agents say. Of a change it has only
 * the name, since its target can be a stranger's words. A file that isn't a text is a picture, sound or a video, and needs none.
 */
export function markOfWork(
  ...all: readonly ((Pick<Task, 'status' | 'meta'> & Partial<Pick<Task, 'artifactPath'>>) | null)[]
): string | undefined {
  const tasks = all.filter(task => task !== null)
  const done = tasks.filter(({ status }) => status === 'done')
  if (done.length === 0) return undefined
  const isMore = tasks.some(
    ({ meta, artifactPath }) =>
      meta.changed?.length || meta.unanswered || !(artifactPath ?? '.md').endsWith('.md'),
  )
  const deeds = tasks.flatMap(({ meta }) => meta.changed ?? []).map(each => /^“.*?”/.exec(each)?.[0])
  const only = tasks.some(({ meta }) => meta.changed) ? 'Only read' : 'Only text'
  const isCut = done.some(({ meta }) => meta.cutOff)
  return [...new Set(isMore ? deeds : [only]), isCut && 'incomplete'].filter(Boolean).join(', ') || undefined
}
