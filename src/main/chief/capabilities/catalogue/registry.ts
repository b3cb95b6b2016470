import { AUTO_DESCRIPTORS } from './generatedRows.ts'
import { MAIN_ROWS } from './mainRows.ts'
import { ORDER } from './order.ts'
import { FLOW_ROWS } from './rows/index.ts'
import type { CapabilityDescriptor, CapabilityEffect } from './types.ts'

const place = new Map(ORDER.map((id, index) => [id, index]))
const placeOf = ({ id }: CapabilityDescriptor) => place.get(id) ?? ORDER.length

/** The rows written by hand. */
export const DESCRIPTORS: readonly CapabilityDescriptor[] = [...FLOW_ROWS, ...MAIN_ROWS].toSorted(
  (a, b) => placeOf(a) - placeOf(b),
)

/** Every row by its id. One written by hand takes the place of a generated one with the same id. */
export const merge = (
  generated: readonly CapabilityDescriptor[],
  written: readonly CapabilityDescriptor[],
): ReadonlyMap<string, CapabilityDescriptor> => new Map([...generated, ...written].map(row => [row.id, row]))

export const MERGED = merge(AUTO_DESCRIPTORS, DESCRIPTORS)

export const getDescriptor = (id: string): CapabilityDescriptor | undefined => MERGED.get(id)

export const listDescriptors = (): readonly CapabilityDescriptor[] => [...MERGED.values()]

/** Presses one control, whose id says nothing by itself. */
export const isSingleControl = (descriptor: CapabilityDescriptor): boolean =>
  AUTO_DESCRIPTORS.includes(descriptor)

/**
 * What has changed after a capability was carried out. If the last step is left to the user, it has only shown
 * something.
 */
export function effectOfCapability({
  effect,
  read,
  readsBack,
  steps,
}: CapabilityDescriptor): CapabilityEffect {
  if (effect) return effect
  if (read || readsBack) return 'reads'
  return steps.at(-1)?.handoff ? 'shows' : 'changes'
}
