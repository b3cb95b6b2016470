import { isSupportedHere, unsupportedMessage } from '../../control/index.ts'
import { type CapabilityDescriptor, listDescriptors, missingPart } from '../catalogue/index.ts'

/** Why nobody can use a capability on this system, or yet; nothing when it is there. */
export function whyUnavailable(descriptor: CapabilityDescriptor): string | undefined {
  const { title, platforms } = descriptor
  if (platforms && !isSupportedHere(platforms)) return unsupportedMessage(title, platforms)
  const part = missingPart(descriptor)
  return part && `${part} is not available yet, so “${title}” can't be done. No action was taken.`
}

export const listAvailable = (): readonly CapabilityDescriptor[] =>
  listDescriptors().filter(descriptor => !whyUnavailable(descriptor))
