import { ExplainedError } from '../../../frame/errors/index.ts'
import { asAddress } from '../../../services/browser/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'

/** Carries a capability out. What it throws is one sentence for the chief's model. */
export type Emitter = (params: CapabilityParams, context: DispatchContext) => unknown

/** Thrown when nobody can tell whether it was carried out. */
export class MaybeDoneError extends ExplainedError {}

/** A parameter if it is a text; else undefined. */
export const textParam = (given: unknown): string | undefined =>
  typeof given === 'string' ? given : undefined

/** The addresses of a call, each once, and blank ones left out. */
export function addressesOf({ urls }: CapabilityParams, none: string): readonly string[] {
  const given = [urls].flat().flatMap(url => asAddress(textParam(url)?.trim() ?? '') || [])
  if (given.length === 0) throw new ExplainedError(none)
  return [...new Set(given)]
}

/** An address as the log may hold it: without a login that stands in it. */
export function forLog(address: string): string {
  const url = URL.parse(address)
  if (!url?.username && !url?.password) return address
  url.username = ''
  url.password = ''
  return url.href
}
