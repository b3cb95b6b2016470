import type { ListedCredential } from '../../../../../../contract/index.ts'

/** The name of an account in a list. Most accounts are named after their service, which is then not repeated. */
export const accountTitle = ({ platformId, platformName, alias }: ListedCredential): string => {
  const service = platformName || platformId
  return !alias || alias.startsWith(service) ? alias || service : `${service} — ${alias}`
}
