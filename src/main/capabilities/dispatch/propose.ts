import { peekActivePageIdentity } from '../../browser/index.ts'
import type { CapabilityDescriptor, CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { frontmostAppId } from '../emitters/index.ts'
import { type DispatchOutcome, refused } from './outcomes.ts'
import { summarize } from './params.ts'
import { keepProposal } from './tokens.ts'

/** Puts an action before the user instead of running it. */
export async function propose(
  descriptor: CapabilityDescriptor,
  gate: 'propose' | 'destructive',
  params: CapabilityParams,
  context: DispatchContext,
): Promise<DispatchOutcome> {
  const { id, emit, title } = descriptor
  const proposed = (paramsSummary: string, stored = params): DispatchOutcome => {
    const token = keepProposal(id, stored, context)
    return { status: 'proposal', id, token, gate, title, paramsSummary, params: stored }
  }
  if (emit === 'meetingArmJoin') return proposed(joinSummary(params))
  if (emit !== 'browserPage') return proposed(summarize(params))

  // The user approves the page that is open now, and no other is read.
  const page = await peekActivePageIdentity(await frontmostAppId())
  if (!page.ok) return refused(id, page.error || 'the page could not be identified.')
  const summary = `${page.title || 'untitled page'} — ${page.url} (in ${page.browser})`
  return proposed(summary, { ...params, __approvedUrl: page.url })
}

function joinSummary({ title, startsAt }: CapabilityParams): string {
  const meeting = typeof title === 'string' ? title : ''
  const start = new Date(String(startsAt))
  const time = Number.isNaN(start.getTime()) ? 'the scheduled time' : localHHMM(start)
  return `Arm a Meeting Mode join for '${meeting}' at ${time} — you'll still confirm at meeting time before anything records.`
}

const localHHMM = (time: Date) =>
  [time.getHours(), time.getMinutes()].map(part => String(part).padStart(2, '0')).join(':')
