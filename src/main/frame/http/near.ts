import { BlockList, isIP } from 'node:net'

const PRIVATE = new BlockList()
for (const range of [
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.168.0.0/16',
  '224.0.0.0/3',
  '::/127',
  'fc00::/7',
  'fe80::/10',
]) {
  const [network = '', prefix] = range.split('/')
  PRIVATE.addSubnet(network, Number(prefix), isIP(network) === 6 ? 'ipv6' : 'ipv4')
}

/**
 * Whether an IP address lies on this computer or in its network, or can't be reached. Anything that isn't an IP address
 * is blocked, too.
 */
export function isBlockedAddress(address: string): boolean {
  const family = isIP(address)
  return family === 0 || PRIVATE.check(address, family === 6 ? 'ipv6' : 'ipv4')
}

/** Whether a server lies on this computer or in its network, as far as its name tells. */
export function isNear(hostname: string): boolean {
  const host = hostname.replace(/^\[|\]$/g, '')
  if (isIP(host)) return isBlockedAddress(host)
  return (
    !host.includes('.') || /\.(?:localhost|local|lan|internal|home|home\.arpa|fritz\.box)\.?$/i.test(host)
  )
}
