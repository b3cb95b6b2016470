/*
 * Reads the page of a browser and returns its text wrapped by asPageEnvelope. An unknown frontmost
 * application doesn't stop the read, and without an approved address null is passed. A failure is
 * logged, then thrown.
 */
import { readActivePage } from '../../browser/index.ts'
import { ExplainedError } from '../../errors/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import { asPageEnvelope } from '../envelope.ts'
import { textOf } from './emitter.ts'
import { frontmostAppId } from './frontBrowser.ts'

export async function browserPage(params: CapabilityParams) {
  const read = await readActivePage(await frontmostAppId(), textOf(params.__approvedUrl) ?? null)
  if (!read.ok) {
    console.log(`[Browser:page] FAILED — ${read.error}`)
    throw new ExplainedError(read.error || 'the page could not be read.')
  }
  const { browser, url, title } = read
  console.log(`[Browser:page] read ${url || '(no url)'} from ${browser}`)
  return { browser, url, title, content: asPageEnvelope(read) }
}
