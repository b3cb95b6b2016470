import type { Task } from './tasks.ts'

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

/**
 * What lists call a task and its result. A step of a workflow is called after its own request, and where something from
 * outside has started the run, after that: others have written it, so models don't read it as a request.
 */
export function titleOf({ text, meta: { step } }: Pick<Task, 'text' | 'meta'>): string {
  if (!step) return text
  const subject = step.subject ?? subjectOf(text)
  return subject ? `${subject} — ${step.request}` : step.request
}
