import { ExplainedError } from '../../../frame/errors/index.ts'
import type { ApprovedPage, ListedElement } from '../../../services/browser/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { textParam } from './emitter.ts'

/**
 * Marks the page and the browser that the user has approved, and the element there. It doesn't matter which page is in
 * front later, or where the element stands.
 */
export const approving = ({ browser, url }: ApprovedPage, element?: ListedElement): CapabilityParams => ({
  __approvedBrowser: browser,
  __approvedUrl: url,
  ...(element && { __approvedElement: element }),
})

/** By conversation: the browser in which the user has last approved something. */
const lastBrowsers = new Map<string, string>()

/** The browser in which the user has last approved something there. */
export const lastApprovedBrowser = (sessionId: string): string | undefined => lastBrowsers.get(sessionId)

/** The page that an action may work on. */
export function approvedPage(
  { __approvedBrowser, __approvedUrl }: CapabilityParams,
  { sessionId }: Pick<DispatchContext, 'sessionId'>,
): ApprovedPage {
  const browser = textParam(__approvedBrowser)
  const url = textParam(__approvedUrl)
  if (!browser || !url) throw new ExplainedError('no page was approved. Ask again to have one named.')
  lastBrowsers.set(sessionId, browser)
  return { browser, url }
}

export const approvedElement = ({ __approvedElement }: CapabilityParams) => __approvedElement as ListedElement

export const wantedElement = ({ ref, action, text, expect }: CapabilityParams) => ({
  ref: Number(ref),
  action: action as 'click' | 'type',
  text: textParam(text),
  expect: textParam(expect) ?? '',
})
