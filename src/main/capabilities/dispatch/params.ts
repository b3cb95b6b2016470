import type { CapabilityParams } from '../catalogue/index.ts'

/** Without the words in which references were given. */
export const stripRefs = (params: CapabilityParams): CapabilityParams =>
  Object.fromEntries(Object.entries(params).filter(([name]) => !name.endsWith('__ref')))

/** Everything that the user is asked to approve, in one line. */
export function summarize(params: CapabilityParams): string {
  const shown = Object.entries(stripRefs(params)).map(([name, value]) => `${name}=${asText(value)}`)
  return shown.join(', ') || '(no params)'
}

const asText = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value))
