import { lookup } from 'node:dns/promises'
import { isIP, type LookupFunction } from 'node:net'
import { replacedHost } from '../../../frame/addresses/index.ts'
import { isBlockedAddress, proxyFor } from '../../../frame/http/index.ts'
import { clip } from '../../../frame/text/index.ts'

/**
 * How to connect to an address that was checked. Its name isn't looked up again, since it could lead elsewhere by then.
 */
export interface Way {
  readonly lookup?: LookupFunction
  readonly port?: number
  /**
   * Set if only a proxy leads out. It connects and looks names up itself, so the agent of all other requests is used.
   */
  readonly agent?: undefined
}

const THROUGH_PROXY: Way = { agent: undefined }

export type Check = { readonly way: Way } | { readonly refusal: string }

/** Why nothing may be fetched from an address. */
export async function refuseReason(url: string): Promise<string | null> {
  const check = await checkAddress(url)
  return 'refusal' in check ? check.refusal : null
}

/** Checks that an address belongs to the public web. Everything that fetches pages asks here. */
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
    if (isBlockedAddress(host)) return { refusal: 'refusing a private or loopback address' }
    return { way: proxyFor(address) ? THROUGH_PROXY : {} }
  }
  return checkName(host)
}

async function checkName(name: string): Promise<Check> {
  const replaced = replacedHost(name)
  if (replaced) return { way: { port: replaced.port, lookup: answering([{ ...replaced, family: 4 }]) } }
  const isProxied = proxyFor(`http://${name}/`) !== undefined
  try {
    const addresses = await lookup(name, { all: true })
    return addresses.some(({ address }) => isBlockedAddress(address))
      ? { refusal: 'hostname resolves to a private or loopback address' }
      : { way: isProxied ? THROUGH_PROXY : { lookup: answering(addresses) } }
  } catch {
    return isProxied ? { way: THROUGH_PROXY } : { refusal: 'hostname could not be resolved' }
  }
}

const answering =
  (addresses: readonly { readonly address: string; readonly family: number }[]): LookupFunction =>
  (_name, { all }, done) => {
    if (all) done(null, [...addresses])
    else done(null, addresses[0]?.address ?? '', addresses[0]?.family)
  }
