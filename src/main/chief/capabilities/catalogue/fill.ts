import { ExplainedError } from '../../../frame/errors/index.ts'
import type { CapabilityParams } from './types.ts'

/** The text with each `${name}` replaced by that parameter; `context` opens the message when one is missing. */
export function fillStr(text: string, params: CapabilityParams, context: string): string {
  return text.replace(/\$\{(\w+)\}/g, (_placeholder, name: string) => {
    const value = params[name]
    if (value === undefined || value === null) throw new ExplainedError(`${context} needs param '${name}'`)
    return String(value)
  })
}

/** As `fillStr`, for every text in a structured value. */
export function fillDeep(value: unknown, params: CapabilityParams, context: string): unknown {
  if (typeof value === 'string') return fillStr(value, params, context)
  if (Array.isArray(value)) return value.map(item => fillDeep(item, params, context))
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [key, fillDeep(item, params, context)]),
  )
}
