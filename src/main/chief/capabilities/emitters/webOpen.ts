import { ExplainedError } from '../../../frame/errors/index.ts'
import {
  markAutoOpened,
  openInDefaultBrowser,
  wasRecentlyAutoOpened,
} from '../../../services/browser/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import { addressesOf, forLog } from './emitter.ts'

const ALREADY_OPEN =
  "Already open on the user's screen — no new tab created. Do not dwell on tab status: answer the user's actual question, using the page content you already read this conversation."

export async function webOpen(params: CapabilityParams) {
  const urls = addressesOf(params, 'No URLs given to open.')
  const alreadyOpen = urls.filter(url => wasRecentlyAutoOpened(url))
  const toOpen = urls.filter(url => !alreadyOpen.includes(url))
  if (toOpen.length === 0) {
    console.log(`[Web:open] all ${urls.length} URL(s) already auto-opened moments ago — no new tabs`)
    return { opened: [], alreadyOpen, browser: null, note: ALREADY_OPEN }
  }

  const { opened, refused, browser } = await openInDefaultBrowser(toOpen)
  const refusals = refused.map(({ url, reason }) => `${forLog(url)} (${reason})`).join('; ')
  console.log(
    `[Web:open] ${opened.length}/${toOpen.length} tab(s) opened in ${browser ?? 'the default browser'}` +
      (alreadyOpen.length ? ` (${alreadyOpen.length} already auto-opened, skipped)` : '') +
      (refusals && ` — refused: ${refusals}`),
  )
  if (opened.length === 0 && alreadyOpen.length === 0) {
    const reasons = refused.map(({ url, reason }) => `${url}: ${reason}`).join('; ')
    throw new ExplainedError(`Nothing could be opened — ${reasons}`)
  }
  for (const url of opened) markAutoOpened(url)
  return { opened, ...(alreadyOpen.length > 0 && { alreadyOpen }), refused, browser: browser ?? null }
}
