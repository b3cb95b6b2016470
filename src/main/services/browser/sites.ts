import { parse } from 'tldts'

/** The host of an address, without a leading "www."; null if the address can't be read. */
export const hostOf = (url: string): string | null =>
  URL.canParse(url) ? new URL(url).hostname.replace(/^www\./, '') || null : null

const MEMORY_MS = 15_000

/** By site: when one of its pages was last opened without asking. */
const opened = new Map<string, number>()

export function markAutoOpened(url: string, now = Date.now()): void {
  for (const [host, time] of opened) if (now - time > MEMORY_MS) opened.delete(host)
  const host = hostOf(url)
  if (host) opened.set(host, now)
}

export function wasRecentlyAutoOpened(url: string, now = Date.now()): boolean {
  const time = opened.get(hostOf(url) ?? '')
  return time !== undefined && now - time <= MEMORY_MS
}

const OPENING = /\b(?:open|show|display|visit|go to|navigate to|bring up|pull up)\b/i
/** Such as "Please show me". With more words before the address, something is to be done there. */
const MOST_BEFORE = 3
/** Numbers such as "3.30" are times, dates or versions. */
const SITE = /^(?:www\.|https?:\/\/(?!\d+(?:\.\d+){0,2}$))/i

/** Whether a goal asks for nothing but to see a web site. In doubt it is a task, which has a card of its own. */
export function isPureOpenSiteGoal(goal: string): boolean {
  const before = goal.trim().split(/\s+/)
  const last = before.pop()?.replace(/^\p{P}+|(?<!\p{P})\p{P}+$/gu, '') ?? ''
  return before.length <= MOST_BEFORE && OPENING.test(before.join(' ')) && SITE.test(asAddress(last))
}

const NAMED = /^(?:localhost|[\p{L}\p{M}\p{N}-]+(?:\.[\p{L}\p{M}\p{N}-]+)+)(?=$|[/?#]|:\d)/u

/** "open report.pdf" means a file, not a site. */
const FILE_ENDING =
  /\.(pdf|docx?|xlsx?|pptx?|od[tsp]|txt|md|csv|html|json|zip|dmg|pkg|exe|key|numbers|pages|rtf|mov|mp[34]|m4a|wav|png|jpe?g|gif|heic|webp|psd|app)$/i
/** Endings that networks of one's own have, and examples. */
const OWN_ENDING =
  /\.(?:corp|example|hole|home|intern|internal|intra|intranet|ip|lan|loc|local|localdomain|private|test)$/i

/** The whole address where a text begins with what could be the name of a site. */
export function withScheme(written: string): string {
  const [host] = NAMED.exec(written) ?? []
  if (!host || FILE_ENDING.test(host)) return written
  return `${IS_PLAIN.test(host) ? 'http' : 'https'}://${written}`
}

const IS_PLAIN = /^(?:localhost|[\d.]+)$/

/** The same, but only for a name that a site can have. "plan.dwg" is a file. */
export function asAddress(written: string): string {
  const [host = ''] = NAMED.exec(written) ?? []
  const goesOn = /^[/:]/.test(written.slice(host.length))
  const isSite = IS_PLAIN.test(host) || goesOn || OWN_ENDING.test(host) || parse(host).isIcann
  return isSite ? withScheme(written) : written
}
