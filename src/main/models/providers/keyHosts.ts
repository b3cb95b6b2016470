import { isNear } from '../../frame/http/index.ts'
import { getAppPref, setAppPref } from '../../frame/storage/index.ts'
import { getProvider } from './records.ts'

const KEY_HOSTS = 'provider_key_hosts'

type Hosts = Readonly<Record<string, string | undefined>>

const readHosts = (): Hosts => JSON.parse(getAppPref(KEY_HOSTS) ?? '{}')

/** The server that has worked with a provider's key; undefined if none has, or if it is the vendor's own. */
export const hostOfKey = (id: string): string | undefined => readHosts()[id]

/** A server has answered to the provider's key, so that is for it. One that is only tried isn't stored as the provider's yet. */
export function noteKeyWorks(id: string, baseUrl = getProvider(id)?.baseUrl): void {
  const host = URL.parse(baseUrl ?? '')?.hostname
  // One nearby, such as a proxy, may have been given a key that is for another.
  if (!host || !isNear(host) || !hostOfKey(id)) store(id, host)
}

/** The provider has a new key, or none any more. */
export const forgetHostOfKey = (id: string): void => store(id)

function store(id: string, host?: string): void {
  const hosts = readHosts()
  if (hosts[id] !== host) setAppPref(KEY_HOSTS, JSON.stringify({ ...hosts, [id]: host }))
}
