import type { ListedCredential } from '../../../../../../contract/index.ts'

/** What a choice of accounts calls one of them. Most are named after their service, which is then said once. */
export const accountTitle = ({ platformId, platformName, alias }: ListedCredential): string => {
  const service = platformName || platformId
  return !alias || alias.startsWith(service) ? alias || service : `${service} — ${alias}`
}
