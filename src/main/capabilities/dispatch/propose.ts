import type { ProposalDetail } from '../../../contract/index.ts'
import { peekActivePageIdentity } from '../../browser/index.ts'
import type { CapabilityDescriptor, CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { frontmostAppId } from '../emitters/index.ts'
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
  const proposed = (
    paramsSummary: string,
    details = detailsOf(descriptor, params, context),
    stored = params,
  ): DispatchOutcome => {
    const kept = keepProposal(id, stored, context)
    return { status: 'proposal', id, ...kept, gate, title, details, paramsSummary, params: stored }
  }
  if (emit === 'meetingArmJoin') return proposed(...joinProposal(params))
  if (emit !== 'browserPage') return proposed(summarize(params))

  // The user approves the page that is open now, and no other is read.
  const page = await peekActivePageIdentity(await frontmostAppId())
  if (!page.ok) return refused(id, page.error || 'the page could not be identified.')
  const pageTitle = page.title || 'untitled page'
  const details = [
    { label: 'Page', value: pageTitle },
    { label: 'Address', value: page.url },
    { label: 'Browser', value: page.browser },
  ]
  const summary = `${pageTitle} — ${page.url} (in ${page.browser})`
  return proposed(summary, details, { ...params, __approvedUrl: page.url })
}

function joinProposal({ title, startsAt }: CapabilityParams): [summary: string, details: ProposalDetail[]] {
  const meeting = typeof title === 'string' ? title : ''
  const start = new Date(String(startsAt))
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

const localHHMM = (time: Date) =>
  [time.getHours(), time.getMinutes()].map(part => String(part).padStart(2, '0')).join(':')
