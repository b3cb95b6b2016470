import { type AddressName, address } from '../../addresses/index.ts'
import { getJson } from '../../http/index.ts'
import { carryOut } from '../refusals.ts'

/** Asks one of Google's interfaces; a refusal says which operation it was. With `json` the request is a POST. */
export const googleApi =
  (host: AddressName) =>
  <T = unknown>(operation: string, token: string, path: string, json?: object, method?: string): Promise<T> =>
    carryOut(
      operation,
      getJson<T>(address(host) + path, {
        service: 'Google',
        method,
        headers: { authorization: `Bearer ${token}` },
        json,
      }),
    )
