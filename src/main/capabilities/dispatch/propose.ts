/*
 * Turns an action into a question for the user and keeps its parameters under a proposal until the
 * answer comes. Joining a meeting gets its own wording, work on the open page is first looked up
 * in the browser, and the rest is summarized from its parameters. The three ways meet in one
 * helper, so what is kept and what is returned are the same parameters.
 */
import type { ProposalDetail } from '../../../contract/index.ts'
import { findElement, type PageIdentity, peekActivePageIdentity } from '../../browser/index.ts'
import { getPlatformAdapter } from '../../control/index.ts'
import { clip } from '../../text/index.ts'
import type { CapabilityDescriptor, CapabilityParams, EmitKind } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { approving, wantedElement } from '../emitters/index.ts'
import { type DispatchOutcome, refused } from './outcomes.ts'
import { detailsOf, summarize } from './params.ts'
import { keepProposal } from './tokens.ts'

/** Puts an action before the user instead of running it. */
export async function propose(
  descriptor: CapabilityDescriptor,
  gate: 'propose' | 'destructive',
  params: CapabilityParams,
  context: DispatchContext,
): Promise<DispatchOutcome> {
  const { id, emit, title } = descriptor
  // The defaults serve the plain case; a meeting brings its own details, and page work also
  // replaces what is stored.
  const proposed = (
    paramsSummary: string,
    details = detailsOf(descriptor, params, context),
    stored = params,
  ): DispatchOutcome => {
    const kept = keepProposal(id, stored, context)
    return { status: 'proposal', id, ...kept, gate, title, details, paramsSummary, params: stored }
  }
  if (emit === 'meetingArmJoin') return proposed(...joinProposal(params))
  if (!emit || !PAGE_WORK.includes(emit)) return proposed(summarize(params))

  // Looked up before anything is kept, so a page or element that can't be found leaves no proposal
  // behind.
  const asked = await pageQuestion(emit, params, context.signal)
  if ('error' in asked) return refused(id, asked.error)
  const { page, act } = asked
  const details = [
    ...act,
    { label: 'Page', value: page.title },
    { label: 'Address', value: page.url },
    { label: 'Browser', value: page.browser },
  ]
  const summary = [
    ...act.map(({ label, value }) => `${label}: ${value}`),
    `${page.title} — ${page.url} (in ${page.browser})`,
  ]
  // The page's identity is spread last, so it wins over parameters of the same name that the model
  // supplied.
  return proposed(summary.join('; '), details, { ...params, ...approving(page) })
}

/** They work on the page that the user has open: that one is approved, and no other is touched. */
const PAGE_WORK: readonly EmitKind[] = ['browserPage', 'browserSnapshot', 'browserInteract']
const MAX_TITLE = 100

/** What is to be done there, and where. A long title must not hide the address. */
async function pageQuestion(
  emit: EmitKind,
  params: CapabilityParams,
  signal: AbortSignal | undefined,
): Promise<{ page: PageIdentity; act: ProposalDetail[] } | { error: string }> {
  const frontmost = await getPlatformAdapter().getFrontmost()
  const peek = await peekActivePageIdentity(frontmost?.appId, signal)
  if (!peek.ok) return peek
  // Line breaks and runs of blanks become one blank before the cut, so they don't use up the
  // length.
  const page = { ...peek, title: clip(peek.title.replace(/\s+/g, ' '), MAX_TITLE) || 'untitled page' }
  if (emit !== 'browserInteract') return { page, act: [] }

  const wanted = wantedElement(params)
  // The user is shown the name and role found on the page, not the model's own description of the
  // element.
  const element = await findElement(peek, wanted, signal)
  if (!element.ok) return element
  const place = `${element.name} (${element.role})`
  if (wanted.action === 'click') return { page, act: [{ label: 'Click', value: place }] }
  // Whatever isn't a click counts as entering text: "Blue" for a select named Colour reads
  // "Choose: Blue; In: Colour (select)".
  const [does, where] = element.role === 'select' ? ['Choose', 'In'] : ['Type', 'Into']
  const text = { label: does, value: wanted.text ?? '' }
  return { page, act: [text, { label: where, value: place }] }
}

function joinProposal({ title, startsAt }: CapabilityParams): [summary: string, details: ProposalDetail[]] {
  const meeting = typeof title === 'string' ? title : ''
  const start = new Date(String(startsAt))
  // A missing or unreadable start gives an invalid date, whose time is NaN; the question is still
  // asked, without a clock time.
  const time = Number.isNaN(start.getTime()) ? 'the scheduled time' : localHHMM(start)
  const later = "you'll still confirm at meeting time before anything records."
  return [
    `Arm a Meeting Mode join for '${meeting}' at ${time} — ${later}`,
    [
      { label: 'Meeting', value: meeting },
      { label: 'Starts', value: time },
      { label: 'Recording', value: `Not by itself: ${later}` },
    ],
  ]
}

/**
 * In the time zone of this computer, padded: five past nine is "09:05".
 */
const localHHMM = (time: Date) =>
  [time.getHours(), time.getMinutes()].map(part => String(part).padStart(2, '0')).join(':')
