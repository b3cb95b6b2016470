const TOKEN = /^[\w-]{24,}$/

/** Some services put an access token into the address of their MCP server, which makes the whole address a secret. */
export function isSecretAddress(address: string): boolean {
  const url = URL.parse(address)
  if (!url) return address.split(/[/?#&=]/).some(part => TOKEN.test(part))
  const parts = [url.username, ...url.pathname.split('/'), ...url.searchParams.values()]
  return url.password !== '' || parts.some(part => TOKEN.test(part))
}

/** What the database may hold of an address: of a secret one, only which server it is. */
export function storableAddress(address: string): string {
  if (!isSecretAddress(address)) return address
  const url = URL.parse(address)
  return url ? `${url.protocol}//${url.host}` : ''
}

/** What the log may not show of a user's own address: the whole of it, and what it carries. */
export function secretsInAddress(address: string): string[] {
  const url = URL.parse(address)
  // Half an address, such as "https://" alone, stands in many a sentence.
  if (!url) return [address.replace(/^\w+:\/*/, '')]
  const tokens = url.pathname.split('/').filter(part => TOKEN.test(part))
  return [address, url.href, url.username, url.password, ...tokens, ...url.searchParams.values()]
}
