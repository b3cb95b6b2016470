import { getDomainWithoutSuffix } from 'tldts'

const MIN_NAME = 6

/** The host of an address, without a leading "www."; null if the address can't be read. */
export const hostOf = (url: string): string | null =>
  URL.canParse(url) ? new URL(url).hostname.replace(/^www\./, '') || null : null

/** Whether the user's own words name the site of this address. */
export function userNamedHost(userText: string, url: string): boolean {
  const host = hostOf(url)
  if (!host) return false
  const said = folded(userText)
  // Who names a host of many people's pages has named none of these.
  const name = getDomainWithoutSuffix(host, { allowPrivateDomains: true }) ?? host
  const names = [host, name].map(folded)
  return names.some(name => name.length >= MIN_NAME && said.includes(name))
}

const folded = (text: string) => text.toLowerCase().replace(/[^a-z0-9]/g, '')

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

const OPENING = words('open|show|display|visit|go to|navigate to|bring up|pull up')

const INTERACTION = words(
  'log ?in|sign ?in|sign ?up|fill|click|type|enter|submit|download|upload|buy|purchase|order|checkout|scroll|' +
    'search for|search the|search within|drag|select|press|install|delete|post|reply|comment|compose|draft|write|' +
    'add|edit|update|save|rename|summarize|insert|create',
)

const HOST = /(?<![a-z0-9.-])(?:https?:\/\/|www\.)?[a-z0-9][a-z0-9-]*(?:\.[a-z0-9][a-z0-9-]*)+\b/gi

/** "open report.pdf" means a file, not a site. */
const FILE_ENDING =
  /\.(pdf|docx?|xlsx?|pptx?|txt|md|csv|zip|dmg|pkg|key|numbers|pages|rtf|mov|mp4|png|jpe?g|gif|heic|app)$/i

/** Whether a goal asks for nothing but to see a web site. */
export const isPureOpenSiteGoal = (goal: string): boolean =>
  OPENING.test(goal) && !INTERACTION.test(goal) && (goal.match(HOST) ?? []).some(isWebHost)

const isWebHost = (token: string) => /^(https?:\/\/|www\.)/i.test(token) || !FILE_ENDING.test(token)

function words(alternatives: string): RegExp {
  return new RegExp(`\\b(?:${alternatives})\\b`, 'i')
}

const NAMED = /^(?:localhost|[\p{L}\p{M}\p{N}-]+(?:\.[\p{L}\p{M}\p{N}-]+)+)(?=$|[/?#]|:\d)/u

/** The whole address where a site is named as people write it, such as "news.example". */
export function asAddress(written: string): string {
  const [host] = NAMED.exec(written) ?? []
  if (!host || FILE_ENDING.test(host)) return written
  return `${/^(?:localhost|[\d.]+)$/.test(host) ? 'http' : 'https'}://${written}`
}
