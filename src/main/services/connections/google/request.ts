import { type AddressName, address } from '../../../frame/addresses/index.ts'
import { getJson } from '../../../frame/http/index.ts'
import { namingRefusal } from '../refusals.ts'

/**
 * Sends a request to one of Google's interfaces. If it is refused, the error names the operation. With `json` it is a
 * POST.
 */
export const googleApi =
  (host: AddressName) =>
  <T = unknown>(operation: string, token: string, path: string, json?: object, method?: string): Promise<T> =>
    namingRefusal(
      operation,
      getJson<T>(address(host) + path, {
        service: 'Google',
        method,
        headers: { authorization: `Bearer ${token}` },
        json,
      }),
    )
