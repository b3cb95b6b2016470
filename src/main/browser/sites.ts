const MIN_NAME = 6

/** Without a leading "www."; null when the address can't be read. */
export const hostOf = (url: string): string | null =>
  URL.canParse(url) ? new URL(url).hostname.replace(/^www\./, '') || null : null

/** Whether the user's own words name the site of this address. */
export function userNamedHost(userText: string, url: string): boolean {
  const host = hostOf(url)
  if (!host) return false
  const said = folded(userText)
  const labels = host.split('.')
  const names = [host, labels.at(-2) ?? host].map(folded)
  return names.some(name => name.length >= MIN_NAME && said.includes(name))
}

const folded = (text: string) => text.toLowerCase().replace(/[^a-z0-9]/g, '')
