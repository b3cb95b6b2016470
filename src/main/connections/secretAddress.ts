const TOKEN = /^[\w-]{24,}$/

/** Some services put an access token into the address of their MCP server, which makes the whole address a secret. */
export function isSecretAddress({ username, password, pathname, searchParams }: URL): boolean {
  const parts = [username, ...pathname.split('/'), ...searchParams.values()]
  return password !== '' || parts.some(part => TOKEN.test(part))
}

/** What the log may not show of a user's own address: the whole of it, and what it carries. */
export function secretsInAddress(address: string): string[] {
  const url = URL.parse(address)
  // Half an address, such as "https://" alone, stands in many a sentence.
  if (!url) return [address.replace(/^\w+:\/*/, '')]
  const tokens = url.pathname.split('/').filter(part => TOKEN.test(part))
  return [address, url.href, url.username, url.password, ...tokens, ...url.searchParams.values()]
}
