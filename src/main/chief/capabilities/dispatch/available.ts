import { isSupportedHere, unsupportedMessage } from '../../../frame/desktopAccess/index.ts'
import { type CapabilityDescriptor, listDescriptors } from '../catalogue/index.ts'

/** Why nobody can use a capability on this system; nothing when it is there. */
export const whyUnavailable = ({ title, platforms }: CapabilityDescriptor): string | undefined =>
  platforms && !isSupportedHere(platforms) ? unsupportedMessage(title, platforms) : undefined

export const listAvailable = (): readonly CapabilityDescriptor[] =>
  listDescriptors().filter(descriptor => !whyUnavailable(descriptor))
