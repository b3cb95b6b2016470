import { address } from '../../frame/addresses/index.ts'
import { getJson } from '../../frame/http/index.ts'
import { nameOfService } from './catalogue.ts'

const bearer = (key: string) => ({ authorization: `Bearer ${key}` })

const SERVICES = {
  github: key => ({ ...bearer(key), 'user-agent': 'DuvevOV/0.1', accept: 'application/vnd.github+json' }),
  notion: key => ({ ...bearer(key), 'notion-version': '2022-06-28' }),
  stripe: key => ({ authorization: `Basic ${Buffer.from(`${key}:`).toString('base64')}` }),
} satisfies Record<string, (key: string) => Readonly<Record<string, string>>>

export type KeyedService = keyof typeof SERVICES

export const isKeyed = (platformId: string): platformId is KeyedService => platformId in SERVICES

/** Sends a request to a service that the user has connected with a key. With `json` it is a POST. */
export const askWithKey = <T = unknown>(
  platformId: KeyedService,
  key: string,
  path: string,
  json?: object,
): Promise<T> =>
  getJson<T>(address(platformId) + path, {
    service: nameOfService(platformId),
    headers: SERVICES[platformId](key),
    json,
  })
