/*
 * Turns a capability call into a question for the user and keeps it, without carrying the action
 * out. `propose` branches on `emit`: a meeting join, a control in another application, work on the
 * open page, or anything else. For an application or a page it first looks up the live target, so
 * that the question names what is there now, and it stores marks of that target with the params.
 * Each branch that succeeds ends in the inner `proposed`, which keeps the proposal and builds the
 * outcome. A failed lookup ends in a refused outcome, and no proposal is kept.
 */
import type { ProposalDetail } from '../../../../contract/index.ts'
import { getPlatformAdapter, labelOf, roleOf } from '../../../frame/desktopAccess/index.ts'
import { forUser } from '../../../frame/errors/index.ts'
import { clip, localMinute } from '../../../frame/text/index.ts'
import { refuseBanned } from '../../../screens/singleActions/index.ts'
import {
  findElement,
  hostOf,
  type ListedElement,
  type PageIdentity,
  peekActivePageIdentity,
} from '../../../services/browser/index.ts'
import type { CapabilityDescriptor, CapabilityParams, EmitKind } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import {
  approving,
  approvingControl,
  appTarget,
  findControl,
  lastApprovedBrowser,
  wantedControl,
  wantedElement,
} from '../emitters/index.ts'
import { detailsOfReference, workTold } from '../parameters/index.ts'
import { withStepAsShown } from './faults.ts'
import { keepProposal } from './openProposals.ts'
import { type DispatchOutcome, refusedOutcome } from './outcomes.ts'
import { callInOwnWords, paramsForUser, summarize, summarizeAloud } from './params.ts'

/** Puts an action before the user instead of running it. */
export async function propose(
  descriptor: CapabilityDescriptor,
  gate: 'propose' | 'destructive',
  params: CapabilityParams,
  context: DispatchContext,
  sameAs: string,
  why?: string,
): Promise<DispatchOutcome> {
  const { id, emit, title } = descriptor
  // Needed twice: in the context that is kept with the proposal, and in the outcome, which has the
  // field only if there is such work.
  const workOf = workTold(descriptor, params, context)
  const proposed = (
    paramsSummary: string,
    details = paramsForUser(descriptor, params, context),
    stored = params,
    aloud = paramsSummary,
  ): DispatchOutcome => {
    const inWords = callInOwnWords(descriptor, params, context)
    // What is kept is `stored`, with any marks of the approved target, while the texts for the
    // user and in `inWords` are made from the plain `params`.
    const kept = keepProposal({ id, params: stored, context: { ...context, workOf }, sameAs, ...inWords })
    const others = descriptor.params.flatMap(param => detailsOfReference(param, params, context))
    // The reason for asking comes last, and the same `why` also sets `isDoubtful` on the outcome.
    const shown = [...details, ...others, ...(why ? [{ label: 'Why I ask', value: why }] : [])]
    return {
      status: 'proposal',
      id,
      ...kept,
      gate,
      title,
      details: shown,
      paramsSummary,
      params: stored,
      aloud,
      sameAs,
      ...(workOf && { workOf }),
      ...(why && { isDoubtful: true }),
    }
  }
  // The pair fills the summary and the details. The other two arguments fall back to their
  // defaults: the params as they came, and the summary as the text to be heard.
  if (emit === 'meetingArmJoin') return proposed(...joinProposal(params))
  if (emit === 'nativeInteract') {
    // `appQuestion` throws whatever goes wrong. The catch gives that the shape `{ error }`, so
    // that one check tells a refusal from an answer.
    const asked = await appQuestion(params).catch(error => ({ error: forUser(error, title) }))
    if ('error' in asked) return refusedOutcome(id, asked.error)
    const { details, approved } = asked
    // The marks are spread last, so that those of the control just found win over keys of the same
    // name in the call.
    return proposed(inOneLine(details), details, { ...params, ...approved })
  }
  // No live target has to be found here. Passing `undefined` for the details picks the default,
  // one entry for each value, and only this branch has a separate text for hearing.
  if (!emit || !PAGE_WORK.includes(emit)) {
    const stored = { ...params, ...withStepAsShown(params) }
    return proposed(summarize(params), undefined, stored, summarizeAloud(descriptor, params, context))
  }

  // A page can fail in two ways: `pageQuestion` returns an `{ error }` for a page or element that
  // isn't found, and other failures are thrown. Both end up in the same shape.
  const asked = await pageQuestion(emit, params, context).catch(error => ({
    error: forUser(error, title),
  }))
  if ('error' in asked) return refusedOutcome(id, asked.error)
  const { page, act, element } = asked
  const details = [
    ...act,
    { label: 'Page', value: page.title },
    { label: 'Address', value: page.url },
    { label: 'Browser', value: page.browser },
  ]
  // Reading and listing have no `act`, so their summary is the page alone. For an interaction, the
  // action stands before the page, as in “Click: …; title — address (in browser)”.
  const where = `${page.title} — ${page.url} (in ${page.browser})`
  const summary = act.length > 0 ? `${inOneLine(act)}; ${where}` : where
  return proposed(summary, details, { ...params, ...approving(page, element) })
}

/** What is typed there can't be added to a text, nor can the old one be had back. */
const REPLACED = { label: 'In place of', value: 'all that stands there' }

/**
 * The entries “Type: hi” and “In place of: all that stands there” become “Type: hi; In place of:
 * all that stands there”.
 */
const inOneLine = (details: readonly ProposalDetail[]) =>
  details.map(({ label, value }) => `${label}: ${value}`).join('; ')

/** Work on the page that the user has open. They approve that page, and no other is used. */
const PAGE_WORK: readonly EmitKind[] = ['browserPage', 'browserSnapshot', 'browserInteract']
const MAX_TITLE = 100

/**
 * The question about a page: what is to be done there, and its address. A long title is cut, so that it can't hide
 * that.
 */
async function pageQuestion(
  emit: EmitKind,
  params: CapabilityParams,
  { sessionId, signal }: DispatchContext,
): Promise<{ page: PageIdentity; act: ProposalDetail[]; element?: ListedElement } | { error: string }> {
  // Either hint may be undefined. The last browser of a conversation is only known once
  // `approvedPage` has run there, which is when an approved action is carried out, not when it is
  // proposed.
  const frontmost = await getPlatformAdapter().getFrontmost()
  const hints = { frontmostBundleId: frontmost?.appId, lastUsed: lastApprovedBrowser(sessionId) }
  const peek = await peekActivePageIdentity(hints, signal)
  if (!peek.ok) return peek
  // Each run of blanks or line breaks becomes one space before the title is cut, so that it stays
  // on one line and padding doesn't use up its length. An empty title gets a name of its own.
  const page = { ...peek, title: clip(peek.title.replace(/\s+/g, ' '), MAX_TITLE) || 'untitled page' }
  if (emit !== 'browserInteract') return { page, act: [] }
  // Comes before the search for the element. Its result isn't used, so it can only stop the
  // question by throwing, which `propose` turns into a refusal.
  refuseBanned(hostOf(peek.url))

  const wanted = wantedElement(params)
  const found = await findElement(peek, wanted, signal)
  if (!found.ok) return found
  const { element } = found
  const place = `${labelOf(element.name)} (${element.role})`
  if (wanted.action === 'click') return { page, act: [{ label: 'Click', value: place }], element }
  // A call without a text is shown with an empty value, so the user still sees the entry.
  const value = wanted.text ?? ''
  const act =
    element.role === 'select'
      ? [
          { label: 'Choose', value },
          { label: 'In', value: place },
        ]
      : [{ label: 'Type', value }, { label: 'Into', value: place }, REPLACED]
  // The element goes along so that `approving` can store it, and `browserInteract` later works on
  // this one instead of searching by the call's own words.
  return { page, act, element }
}

/** The question about a control in another application: what is to be done there, and to which one. */
async function appQuestion(params: CapabilityParams) {
  // The application is settled before its controls are listed, so one that is refused is never
  // looked into.
  const appId = await appTarget(String(params.app))
  const control = await findControl(appId, params)
  // `findControl` has already refused a `setValue` without a text, so an empty text here is meant:
  // it is asked as “Empty”, not as “Type”.
  const { action, text = '' } = wantedControl(params)
  const role = roleOf(control)
  const place = control.name ? `${labelOf(control.name)} (${role})` : `${role} without a name`
  const act =
    action === 'setValue' && text
      ? [{ label: 'Type', value: text }, { label: 'Into', value: place }, REPLACED]
      : [{ label: { press: 'Press', focus: 'Go to', setValue: 'Empty' }[action], value: place }]
  const details: ProposalDetail[] = [...act, { label: 'Application', value: String(params.app) }]
  return { details, approved: approvingControl(appId, control) }
}

function joinProposal({ title, startsAt }: CapabilityParams): [summary: string, details: ProposalDetail[]] {
  const meeting = typeof title === 'string' ? title : ''
  const start = new Date(String(startsAt))
  // A missing or unreadable start gives an invalid date, whose time is NaN. Both texts then say
  // “the scheduled time”, and the weekday isn't used.
  const isKnown = !Number.isNaN(start.getTime())
  const time = isKnown ? localHHMM(start) : 'the scheduled time'
  const weekday = start.toLocaleDateString('en', { weekday: 'long' })
  const later = "you'll still confirm at meeting time before anything records."
  return [
    `Arm a Meeting Mode join for '${meeting}' at ${time} — ${later}`,
    [
      { label: 'Meeting', value: meeting },
      { label: 'Starts', value: isKnown ? `${weekday}, ${localMinute(start)}` : time },
      { label: 'Recording', value: `Not by itself: ${later}` },
    ],
  ]
}

/**
 * In the user's local time, with leading zeros: 9 hours and 5 minutes become “09:05”.
 */
const localHHMM = (time: Date) =>
  [time.getHours(), time.getMinutes()].map(part => String(part).padStart(2, '0')).join(':')
