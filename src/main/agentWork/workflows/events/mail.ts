import type { Workflow } from '../../../../contract/index.ts'
import { getAppPref, setAppPref } from '../../../frame/storage/index.ts'
import {
  checkForNewEmails,
  type EmailEvent,
  getPlatformCredential,
} from '../../../services/connections/index.ts'
import { whatLacks } from '../runs/lacks.ts'
import { beginWatch, endWatches, getWatch, markEventSeen } from '../store/triggers.ts'
import { type Occurrence, startRuns } from './occurrence.ts'

/** How far back the first look goes. */
const FIRST_MS = 4 * 60_000
/**
 * If the application was closed for longer, mail from that time starts nothing, unless the sign-in had ended before.
 */
const SHORT_BREAK_MS = 10 * 60_000

/** Preference with the time of the last look at each account's mail. After a crash, no mail is lost. */
const PREF = 'event_poller_mail'
let checked: Map<string, number> | undefined

function lastChecked(): Map<string, number> {
  checked ??= new Map(
    Object.entries<number>(JSON.parse(getAppPref(PREF) ?? '{}')).filter(
      ([id, at]) => Date.now() - at < SHORT_BREAK_MS || getPlatformCredential(id)?.isValid === false,
    ),
  )
  return checked
}

/**
 * Starts a run of each workflow for each mail that the account has received. One that can't start has a watch of its own,
 * which tells from when on it has missed what came.
 */
export async function watchMail(accountId: string, workflows: readonly Workflow[]): Promise<void> {
  const begun = Date.now()
  const since = lastChecked().get(accountId) ?? begun - FIRST_MS
  // Stored first. If this look fails, the next one begins at the same time.
  noteChecked(accountId, since)
  const emails = await checkForNewEmails(accountId, since)
  for (const workflow of workflows) {
    const { id } = workflow
    const missed = getWatch(id, accountId)
    if (whatLacks(id)) {
      if (!missed)
        beginWatch({ workflowId: id, source: accountId, checkedAt: new Date(since).toISOString() }, [])
    } else if (missed) {
      await startFor(workflow, await checkForNewEmails(accountId, Date.parse(missed.checkedAt)))
      endWatches(id)
    } else await startFor(workflow, emails)
  }
  noteChecked(accountId, begun)
}

async function startFor(workflow: Workflow, emails: readonly EmailEvent[]): Promise<void> {
  const wanted = (workflow.connectorConfig?.subjectFilter ?? '').toLowerCase()
  const isWanted = ({ subject }: EmailEvent) => subject.toLowerCase().includes(wanted)
  // Mail that doesn't fit the filter counts as seen, so that it starts nothing either when the filter is changed.
  for (const email of emails) if (!isWanted(email)) markEventSeen(workflow.id, email.id)
  await startRuns(workflow, emails.filter(isWanted).map(occurrenceOf))
}

function noteChecked(accountId: string, at: number): void {
  if (lastChecked().get(accountId) === at) return
  lastChecked().set(accountId, at)
  setAppPref(PREF, JSON.stringify(Object.fromEntries(lastChecked())))
}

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
    '',
    email.body || email.snippet,
  ].join('\n')
