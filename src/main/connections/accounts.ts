/** A connected account, with the e-mail address from its secrets where there is one. */
export interface AccountCandidate {
  readonly id: string
  readonly platformId: string
  readonly userEmail?: string
}

export type CredentialChoice =
  { readonly action: 'reuse'; readonly id: string } | { readonly action: 'create' }

/**
 * Which connection a sign-in belongs to: that of the same e-mail address, else the only one of the platform that has
 * none, since earlier connections didn't record it.
 */
export function chooseCredentialForAccount(
  candidates: readonly AccountCandidate[],
  platformId: string,
  userEmail?: string,
): CredentialChoice {
  const wanted = comparable(userEmail)
  const accounts = candidates.filter(candidate => candidate.platformId === platformId)
  const same = wanted && accounts.find(account => comparable(account.userEmail) === wanted)
  if (same) return { action: 'reuse', id: same.id }
  const [unnamed, ...others] = accounts.filter(account => !comparable(account.userEmail))
  return unnamed && others.length === 0 ? { action: 'reuse', id: unnamed.id } : { action: 'create' }
}

export function accountAlias(platformName: string, userEmail = ''): string {
  const email = userEmail.trim()
  return email ? `${platformName} (${email})` : platformName
}

/** For secrets from another computer: the name can still be read. */
export const emailIn = (alias: string): string | undefined => /\((\S+@\S+)\)$/.exec(alias)?.[1]

export const isSameAccount = (one: string, other: string): boolean => comparable(one) === comparable(other)

const comparable = (email = '') => email.trim().toLowerCase()
