import type { Workflow } from '../../../../contract/index.ts'
import { getAppPref, setAppPref } from '../../../frame/storage/index.ts'
import { fold } from '../../../frame/text/index.ts'
import {
  checkForNewEmails,
  type EmailEvent,
  getPlatformCredential,
} from '../../../services/connections/index.ts'
import { untilChangesAreReported } from '../../serviceActions/index.ts'
import { findLackOrCircle } from '../runs/lacks.ts'
import { isEventSeen, lastLookInVain, MAIL_PREF, markEventSeen, whyBlind } from '../store/triggers.ts'
import { listExternalEventWorkflows } from '../store/workflows.ts'
import { LONGEST_MS, MARGIN_MS } from './lists.ts'
import { type Occurrence, startRuns } from './occurrence.ts'
import { isSentByRun } from './own.ts'

/** How far back the first look goes. */
const FIRST_MS = 4 * 60_000
/**
 * If the application was closed for longer, mail from that time starts nothing, unless the sign-in had ended before, the mail
 * couldn't be read for long, or the workflow couldn't start.
 */
const SHORT_BREAK_MS = 10 * 60_000

interface Watched {
  readonly accountId: string
  /** Mail that is older starts nothing. */
  readonly from: number
  /** The last look that has worked, for a workflow that could start then. After a crash, no mail is lost. */
  readonly checked: number
  /** The watch that this one has replaced, since it begins in the future: the clock was ahead then, or is behind now. */
  readonly before?: Watched
}

let watched: Map<string, Watched> | undefined

/** By workflow: what it has seen of its account's mail. First asked for at the start, when it still says how that ended. */
export function getMailWatches(): Map<string, Watched> {
  watched ??= new Map(stored().filter(([id, watch]) => goesOn(id, watch.before ?? watch)))
  return watched
}

/** Whether mail that has come since the last look still starts the workflow. */
const goesOn = (workflowId: string, { accountId, checked }: Watched): boolean =>
  Date.now() - checked < SHORT_BREAK_MS ||
  Math.abs(Date.now() - lastLookInVain(workflowId)) < SHORT_BREAK_MS ||
  whyBlind(workflowId) !== undefined ||
  getPlatformCredential(accountId)?.isValid === false ||
  findLackOrCircle(workflowId) !== null

/** Whether mail waits for a workflow that can't start. With another account, it begins anew. */
export const hasMailWaiting = ({ id, connectorAccountId }: Workflow): boolean =>
  getMailWatches().get(id)?.accountId === connectorAccountId &&
  getPlatformCredential(connectorAccountId) !== null

/** Restoring a workspace stores only a time for each account, which holds for all workflows that watch it. */
function stored(): (readonly [id: string, Watched])[] {
  const kept: Readonly<Record<string, Watched | number>> = JSON.parse(getAppPref(MAIL_PREF) ?? '{}')
  const times = Object.entries(kept).filter(([, each]) => typeof each === 'number')
  const before = new Map(times as [string, number][])
  const looks = listExternalEventWorkflows().flatMap(({ id, connectorAccountId }) => {
    const accountId = connectorAccountId ?? ''
    const checked = before.get(accountId)
    return checked === undefined ? [] : [[id, { accountId, from: checked, checked }] as const]
  })
  const known = Object.entries(kept).filter((each): each is [string, Watched] => typeof each[1] === 'object')
  return [...looks, ...known]
}

/** Forgets the workflows that no longer watch mail. If they do again, they begin anew. */
export function endMailWatches(watching: readonly Workflow[]): void {
  const ended = [...getMailWatches().keys()].filter(id => !watching.some(workflow => workflow.id === id))
  for (const id of ended) getMailWatches().delete(id)
  if (ended.length > 0) store()
}

/**
 * Starts a run of each workflow for each mail that the account has received. Mail waits for a workflow that can't start.
 * Answers whether the account was asked.
 */
export async function watchMail(accountId: string, workflows: readonly Workflow[]): Promise<boolean> {
  const begun = Date.now()
  const known = getMailWatches()
  for (const { id } of workflows) {
    const last = known.get(id)
    const isSame = last?.accountId === accountId
    const before = isSame ? last.before : undefined
    const anew = { accountId, from: begun - FIRST_MS, checked: begun - FIRST_MS }
    // The clock was behind, and is right again.
    if (before && before.from <= begun) known.set(id, goesOn(id, before) ? before : anew)
    else if (!isSame) known.set(id, anew)
    else if (last.from > begun) known.set(id, { ...anew, before: before ?? last })
  }
  // Stored first. If this look fails, the next one begins at the same time.
  store()
  const able = workflows.filter(({ id }) => !findLackOrCircle(id))
  if (able.length === 0) return false
  const checked = Math.min(...able.map(({ id }) => known.get(id)?.checked ?? begun))
  // Nobody wants two months of mail answered at once.
  const since = Math.max(checked - MARGIN_MS, begun - LONGEST_MS)
  const emails = await checkForNewEmails(accountId, since, mail =>
    able.every(({ id }) => isEventSeen(id, mail)),
  )
  // A run may just be sending one of them.
  if (emails.length > 0) await untilChangesAreReported()
  // By mail from the future it shows that the clock is behind.
  const isBehind = emails.some(({ receivedAt }) => receivedAt > begun + MARGIN_MS)
  for (const workflow of able) {
    const { from = begun, before } = known.get(workflow.id) ?? {}
    const first = (isBehind && before?.from) || from
    await startFor(
      workflow,
      emails.filter(({ receivedAt }) => !(receivedAt < first)),
    )
    known.set(workflow.id, { accountId, from, checked: begun, ...(isBehind && { before }) })
  }
  store()
  return true
}

async function startFor(workflow: Workflow, emails: readonly EmailEvent[]): Promise<void> {
  const wanted = fold(workflow.connectorConfig?.subjectFilter ?? '')
  const isWanted = (email: EmailEvent) =>
    fold(email.subject).includes(wanted) && !isSentByRun(workflow.id, email)
  // Mail that doesn't fit the filter counts as seen, so that it starts nothing either when the filter is changed.
  for (const email of emails) if (!isWanted(email)) markEventSeen(workflow.id, email.id)
  await startRuns(workflow, emails.filter(isWanted).map(occurrenceOf))
}

const store = () => setAppPref(MAIL_PREF, JSON.stringify(Object.fromEntries(getMailWatches())))

const occurrenceOf = (email: EmailEvent): Occurrence => ({
  id: email.id,
  context: formatEmailContext(email),
  source: 'gmail',
  subject: email.subject,
  fired: 'Triggered',
  by: `for mail ${email.id}`,
})

export const formatEmailContext = (email: EmailEvent): string =>
  [
    'New email received:',
    `From: ${email.from}`,
    `To: ${email.to}`,
    `Date: ${email.date}`,
    `Subject: ${email.subject}`,
    `Thread ID: ${email.threadId}`,
    `Message ID: ${email.id}`,
    ...(email.attachments ? [`Attached: ${email.attachments.join(', ')}`] : []),
    '',
    email.body || email.snippet,
  ].join('\n')
