/*
 * Connects accounts of Google Workspace and Microsoft 365 by OAuth and renews their sign-ins. A
 * connection has two parts under one id: its entry in the list of connections, and its encrypted
 * secrets. Tokens from a sign-in go into the secrets first, and only then is the entry marked as
 * having them, so a failure on the way sets no mark. A first sign-in finds or creates the
 * connection by the account's address, while later ones reuse the client kept in its secrets.
 */
import type { OAuthStatus, PlatformCredential } from '../../../contract/index.ts'
import { DEFAULT_WS_ID } from '../../../contract/workspace.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { addEvent } from '../../frame/events/index.ts'
import { getValidAccessToken, isExpiring } from './accessToken.ts'
import { accountAlias, chooseCredentialForAccount, emailIn } from './accounts.ts'
import { getPlatformById } from './catalogue.ts'
import {
  addPlatformCredential,
  getPlatformCredential,
  listPlatformCredentials,
  markCredentialsStored,
  renamePlatformCredential,
} from './credentials.ts'
import { TokenRefused } from './oauth/tokens.ts'
import {
  getPlatformCredentialData,
  mergePlatformCredentialData,
  setPlatformCredentialData,
} from './secrets.ts'
import { type OAuthTokens, signInToSuite } from './suiteSignIn.ts'

/** Signs in to a suite. If the account is connected already, its connection is updated; else it gets a new one. */
export async function connectOAuth(
  platformId: string,
  clientId: string,
  clientSecret: string,
): Promise<{ credential: PlatformCredential; userEmail: string }> {
  // The trimmed values are used for the sign-in and stored, so a later refresh sends just what was
  // accepted here.
  const client = { clientId: clientId.trim(), clientSecret: clientSecret.trim() }
  // Comes before any change: if the user gives up or is refused, no connection is created or
  // altered.
  const tokens = await signInToSuite(platformId, client.clientId, client.clientSecret)
  const { id, platformName } = connectionOf(platformId, tokens.userEmail)
  // Replaces everything instead of merging, so nothing remains of an earlier client or its tokens
  // if the connection is reused.
  setPlatformCredentialData(id, { authType: 'oauth2', ...client, ...storable(tokens) })
  markCredentialsStored(id, true)
  const { userEmail } = tokens
  addEvent({
    workspaceId: DEFAULT_WS_ID,
    type: 'ProviderAdded',
    payload: { platform: platformName, email: userEmail },
  })
  // Read again, since the entry was marked after `connectionOf` returned it. There is no `await`
  // in between, so it can't have been removed meanwhile.
  return { credential: getPlatformCredential(id) as PlatformCredential, userEmail }
}

/** Has the user sign in again, with the client that the connection already has. */
export async function reauthorizeOAuth(id: string): Promise<{ userEmail: string }> {
  // Missing and unreadable secrets both give null, and so lead to the same message below.
  const { clientId, clientSecret, userEmail = '' } = getPlatformCredentialData(id) ?? {}
  const platformId = getPlatformCredential(id)?.platformId ?? ''
  if (!clientId || !clientSecret) {
    throw new ExplainedError(
      'Missing clientId/clientSecret for reauthorization',
      'The client that this connection was made with can’t be read here. Sign in with “+ Add platform”.',
    )
  }
  // Microsoft's accounts are "unknown" where it didn't say who had signed in.
  const account = userEmail.includes('@') ? userEmail : undefined
  // With an account, the sign-in fails if the user chooses another one. Without, any account is
  // taken.
  const tokens = await signInToSuite(platformId, clientId, clientSecret, account).catch(error => {
    // Only a refused client gets the advice below. Other failures, such as a timeout, pass through
    // unchanged.
    if (!(error instanceof TokenRefused) || !error.message.startsWith('invalid_client')) throw error
    throw new ExplainedError(
      error.message,
      'The client secret of this connection is no longer accepted: it may have expired. Enter a new one with “+ Add platform” and sign in to the same account. This connection and all that uses it stay.',
      { cause: error },
    )
  })
  // The patch doesn't name the client, so that stays. `refreshToken` is named even when the answer
  // had none, and then the old one goes.
  mergePlatformCredentialData(id, storable(tokens))
  markCredentialsStored(id, true)
  return { userEmail: tokens.userEmail }
}

/**
 * Renews the access token without the user. If that fails, the error goes to the caller and the
 * mark isn't touched.
 */
export async function refreshOAuth(id: string): Promise<void> {
  const { refreshToken, clientId, clientSecret } = getPlatformCredentialData(id) ?? {}
  if (!refreshToken || !clientId || !clientSecret) throw new ExplainedError('Missing credentials for refresh')
  await getValidAccessToken(id, true)
  markCredentialsStored(id, true)
}

/**
 * Judges by the stored secrets alone and asks no service. “Connected” therefore means that they
 * can be read here, not that the service still accepts them.
 */
export function getOAuthStatus(id: string): OAuthStatus {
  const data = getPlatformCredentialData(id)
  if (!data) return { connected: false }
  const { userEmail, userDisplayName, expiresAt } = data
  // Without a known end, a sign-in isn't reported as expired.
  const isExpired = Boolean(expiresAt) && isExpiring(data)
  return { connected: true, userEmail, userDisplayName, isExpired, expiresAt }
}

/**
 * Fits the result of a sign-in to the stored fields: `scope: 'openid email'` becomes
 * `grantedScopes: 'openid email'`. If the service names no scope, an empty string replaces what
 * was stored before.
 */
const storable = ({ scope = '', ...tokens }: OAuthTokens) => ({ ...tokens, grantedScopes: scope })

/** The connection for an account. If there is none, one is created and named after the account. */
function connectionOf(platformId: string, userEmail: string): PlatformCredential {
  const entry = getPlatformById(platformId)
  if (!entry) throw new ExplainedError(`OAuth not yet implemented for: ${platformId}`)
  const alias = accountAlias(entry.name, userEmail)
  // The address in the secrets counts first. Where they are missing or unreadable, the one in the
  // alias serves, so that such a connection can still be recognised.
  const accounts = listPlatformCredentials(DEFAULT_WS_ID).map(credential => ({
    id: credential.id,
    platformId: credential.platformId,
    userEmail: getPlatformCredentialData(credential.id)?.userEmail ?? emailIn(credential.alias),
  }))
  const choice = chooseCredentialForAccount(accounts, platformId, userEmail)
  const known = choice.action === 'reuse' ? getPlatformCredential(choice.id) : null
  if (known) {
    // The name may have been another until now, for instance if the user changed it.
    renamePlatformCredential(known.id, alias)
    return known
  }
  return addPlatformCredential({
    workspaceId: DEFAULT_WS_ID,
    platformId,
    platformName: entry.name,
    platformIcon: entry.icon,
    category: entry.category,
    authType: 'oauth2',
    alias,
  })
}
