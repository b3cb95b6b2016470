/** A connected account, with its e-mail address if that is known. */
export interface AccountCandidate {
  readonly id: string
  readonly platformId: string
  readonly userEmail?: string
}

export type CredentialChoice =
  { readonly action: 'reuse'; readonly id: string } | { readonly action: 'create' }

/**
 * The connection that a sign-in belongs to: the one with the same e-mail address or, since earlier versions didn't
 * store that, the platform's only one without any.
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

/**
 * The e-mail address in a connection's name. It can be read even if the secrets come from another computer and can't.
 */
export const emailIn = (alias: string): string | undefined => /\((\S+@\S+)\)$/.exec(alias)?.[1]

export const isSameAccount = (one: string, other: string): boolean => comparable(one) === comparable(other)

const comparable = (email = '') => email.trim().toLowerCase()
