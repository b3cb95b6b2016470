/** A web token has dots, too. In a query, “%2F” is read as “/”, and “+” as a blank. */
const TOKEN = /^(?:eyJ[\w-]+\.[\w.-]+|(?:[\w+/ -]|%2[BF]){24,}(?:=|%3D)*)$/i

/** Whether an address contains a secret. Some services put an access token into the address of their MCP server. */
export function isSecretAddress({ username, password, pathname, searchParams }: URL): boolean {
  const parts = [username, ...pathname.split('/'), ...searchParams.values()]
  return password !== '' || parts.some(part => TOKEN.test(part))
}

/** The parts of a user's own address that the log may not show: the whole of it, and tokens in it. */
export function secretsInAddress(address: string): string[] {
  const url = URL.parse(address)
  // The beginning alone, such as "https://", stands in many sentences and must not be hidden.
  if (!url) return [address.replace(/^\w+:\/*/, '')]
  const tokens = url.pathname.split('/').filter(part => TOKEN.test(part))
  return [address, url.href, url.username, url.password, ...tokens, ...url.searchParams.values()]
}
