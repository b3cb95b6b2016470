const DEEPEST = 5

/** Anything as the log holds it. */
export function asText(value: unknown): string {
  if (typeof value === 'string') return value
  if (value instanceof Error) return `${value.name}: ${value.message}\n${traceOf(value)}`
  try {
    return JSON.stringify(value) ?? String(value)
  } catch {
    return String(value)
  }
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
