import { ExplainedError } from './sentences.ts'

const DEEPEST = 5

/** The text of any value in the log. */
export function asText(value: unknown): string {
  if (typeof value === 'string') return value
  if (value instanceof Error) return lineOf(value) ?? `${value.name}: ${value.message}\n${traceOf(value)}`
  try {
    return JSON.stringify(value) ?? String(value)
  } catch {
    return String(value)
  }
}

/** The line of an error that needs no trace, or that was caused by one. It has been met and understood before. */
function lineOf(error: Error, depth = 0): string | undefined {
  if (error instanceof ExplainedError && error.line) return error.line
  const cause = error.cause instanceof Error && depth < DEEPEST ? lineOf(error.cause, depth + 1) : undefined
  return cause && `${error.message}: ${cause}`
}

/** Where an error began, and its causes. Other fields are left out: libraries put requests with their headers there. */
export function traceOf(error: Error, depth = 0): string {
  const causes =
    error instanceof AggregateError ? error.errors : error.cause === undefined ? [] : [error.cause]
  const known = causes.map(cause =>
    cause instanceof Error ? (depth < DEEPEST ? traceOf(cause, depth + 1) : String(cause)) : asText(cause),
  )
  return [error.stack ?? '', ...known].join('\nCaused by ')
}
