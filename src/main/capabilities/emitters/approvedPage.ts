/*
 * Carries an approved page inside a call's parameters: one function writes its browser and address
 * under two reserved keys, and another reads them back. Without both values, it throws instead of
 * falling back to the page in front. The element wanted for an interaction is read from such
 * parameters too.
 */
import type { ApprovedPage } from '../../browser/index.ts'
import { ExplainedError } from '../../errors/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import { textOf } from './emitter.ts'

/** What the user has approved is one page in one browser, whatever is in front by now. */
export const approving = ({ browser, url }: ApprovedPage): CapabilityParams => ({
  __approvedBrowser: browser,
  __approvedUrl: url,
})

export function approvedPage({ __approvedBrowser, __approvedUrl }: CapabilityParams): ApprovedPage {
  const browser = textOf(__approvedBrowser)
  const url = textOf(__approvedUrl)
  if (!browser || !url) throw new ExplainedError('no page was approved. Ask again to have one named.')
  return { browser, url }
}

export const wantedElement = ({ ref, action, text, expect }: CapabilityParams) => ({
  ref: Number(ref),
  action: action as 'click' | 'type',
  text: textOf(text),
  expectName: textOf(expect),
})
