import { lookup } from 'node:dns/promises'
import { BlockList, isIP, type LookupFunction } from 'node:net'
import { replacedHost } from '../../addresses/index.ts'
import { clip } from '../../text/index.ts'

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

/** How to connect to an address, and to nothing else: its name isn't looked up again, when it may lead elsewhere. */
export interface Way {
  readonly lookup?: LookupFunction
  readonly port?: number
}

export type Check = { readonly way: Way } | { readonly refusal: string }

/** Whether an IP address lies on this computer, in its network or nowhere. What is no IP address is blocked, too. */
export function isBlockedAddress(address: string): boolean {
  const family = isIP(address)
  return family === 0 || PRIVATE.check(address, family === 6 ? 'ipv6' : 'ipv4')
}

/** Why nothing may be fetched from an address. */
export async function refuseReason(url: string): Promise<string | null> {
  const check = await checkAddress(url)
  return 'refusal' in check ? check.refusal : null
}

/** The one judgement on what belongs to the public web, whoever wants to go there. */
export async function checkAddress(address: string): Promise<Check> {
  const url = URL.parse(address)
  if (!url) return { refusal: 'not a valid URL' }
  const scheme = url.protocol.slice(0, -1)
  if (!['http', 'https'].includes(scheme))
    return { refusal: `only http(s) is supported (got '${clip(scheme, 20)}')` }
  if (url.username || url.password) return { refusal: 'URLs carrying credentials are refused' }

  const host = url.hostname.replace(/^\[|\]$/g, '')
  if (/(^|\.)localhost\.?$|\.(local|internal)\.?$/.test(host)) {
    return { refusal: 'refusing a local/internal hostname' }
  }
  if (isIP(host)) {
    return isBlockedAddress(host) ? { refusal: 'refusing a private or loopback address' } : { way: {} }
  }
  return checkName(host)
}

async function checkName(name: string): Promise<Check> {
  const replaced = replacedHost(name)
  if (replaced) return { way: { port: replaced.port, lookup: answering([{ ...replaced, family: 4 }]) } }
  try {
    const addresses = await lookup(name, { all: true })
    return addresses.some(({ address }) => isBlockedAddress(address))
      ? { refusal: 'hostname resolves to a private or loopback address' }
      : { way: { lookup: answering(addresses) } }
  } catch {
    return { refusal: 'hostname could not be resolved' }
  }
}

const answering =
  (addresses: readonly { readonly address: string; readonly family: number }[]): LookupFunction =>
  (_name, { all }, done) => {
    if (all) done(null, [...addresses])
    else done(null, addresses[0]?.address ?? '', addresses[0]?.family)
  }
