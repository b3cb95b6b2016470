import { address } from '../../frame/addresses/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { getJson, HttpError } from '../../frame/http/index.ts'
import { isSameAccount } from './accounts.ts'
import { signInWithBrowser } from './oauth/signIn.ts'
import { expiryOf, requestTokens, type TokenAnswer } from './oauth/tokens.ts'

/** The result of a sign-in to a suite. The caller has to store it. */
export interface OAuthTokens {
  readonly accessToken: string
  readonly refreshToken?: string
  /** When the access token ends, as an ISO time. */
  readonly expiresAt: string
  readonly userEmail: string
  readonly userDisplayName: string
  /** What was granted, which may be less than was asked for. */
  readonly scope?: string
}

type Account = Pick<OAuthTokens, 'userEmail' | 'userDisplayName'>
type Profile = Readonly<Record<string, string | null | undefined>>

/** How the suites differ. The user signs in to them with an OAuth client of their own. */
interface Suite {
  readonly service: string
  /** Where the suite's own servers are. */
  readonly hosts: RegExp
  readonly redirectUri: string
  readonly authorizationEndpoint: string
  readonly tokenEndpoint: string
  readonly scopes: string
  /** Further parameters for the consent page. */
  readonly consent: Readonly<Record<string, string>>
  /** Further ones where no account is suggested. */
  readonly anyAccount: Readonly<Record<string, string>>
  /** Further parameters for a refresh. */
  readonly refresh: Readonly<Record<string, string>>
  /** The address that says who has signed in, and how its answer is read. */
  readonly profile: string
  readonly accountIn: (profile: Profile) => Account
  readonly heading: string
  readonly refused: string
  readonly unheard: string
}

const onGoogle = (scope: string) => `https://www.googleapis.com/auth/${scope}`

const GOOGLE: Suite = {
  service: 'Google',
  hosts: /\.(google|googleapis)\.com$/,
  redirectUri: address('google-callback'),
  authorizationEndpoint: `${address('google-sign-in')}/o/oauth2/v2/auth`,
  tokenEndpoint: `${address('google-tokens')}/token`,
  scopes: [
    'openid',
    'email',
    'profile',
    'https://mail.google.com/',
    // The scope above includes these three, but Google's own MCP servers ask for exactly them.
    ...['gmail.readonly', 'gmail.compose', 'gmail.modify'].map(onGoogle),
    ...['drive', 'documents', 'spreadsheets', 'presentations', 'calendar'].map(onGoogle),
    onGoogle('meetings.space.created'),
  ].join(' '),
  // Without these, an account that has signed in before gets no refresh token.
  consent: { access_type: 'offline', prompt: 'consent' },
  anyAccount: {},
  refresh: {},
  profile: `${address('google-apis')}/oauth2/v2/userinfo`,
  accountIn: ({ email, name }) => ({ userEmail: email ?? '', userDisplayName: name ?? '' }),
  heading: 'Google Workspace connected',
  refused: '',
  unheard: 'Local server error: ',
}

const MICROSOFT_SCOPES = [
  ...['openid', 'email', 'profile', 'offline_access'],
  ...['Mail.Read', 'Mail.Send', 'Mail.ReadWrite', 'Calendars.Read', 'Calendars.ReadWrite'],
  ...['Files.Read', 'Files.ReadWrite', 'User.Read'],
].join(' ')

const MICROSOFT: Suite = {
  service: 'Microsoft',
  hosts: /\.(microsoft\.com|cloud\.microsoft)$/,
  redirectUri: address('microsoft-callback'),
  authorizationEndpoint: `${address('microsoft-sign-in')}/common/oauth2/v2.0/authorize`,
  tokenEndpoint: `${address('microsoft-sign-in')}/common/oauth2/v2.0/token`,
  scopes: MICROSOFT_SCOPES,
  consent: { response_mode: 'query' },
  // Else the one that the browser is signed in to is taken silently, and a second one can't be added.
  anyAccount: { prompt: 'select_account' },
  refresh: { scope: MICROSOFT_SCOPES },
  profile: `${address('microsoft-graph')}/v1.0/me`,
  accountIn({ mail, userPrincipalName, displayName }) {
    const userEmail = mail ?? userPrincipalName ?? 'unknown'
    return { userEmail, userDisplayName: displayName ?? userEmail }
  },
  heading: 'Microsoft 365 connected',
  refused: 'Microsoft OAuth error: ',
  unheard: '',
}

const SUITES: Readonly<Record<string, Suite>> = { google_workspace: GOOGLE, microsoft_365: MICROSOFT }

export const isSuite = (platformId: string): boolean => platformId in SUITES

/** Whether a server belongs to the suite itself, so that it may have the user's sign-in. */
export const isSuiteHost = (platformId: string, hostname: string): boolean =>
  suiteOf(platformId).hosts.test(hostname)

function suiteOf(platformId: string): Suite {
  const suite = SUITES[platformId]
  if (!suite) throw new ExplainedError(`OAuth not yet implemented for: ${platformId}`)
  return suite
}

/** Has the user sign in in their browser. An `account` is suggested to them there, and no other is taken then. */
export async function signInToSuite(
  platformId: string,
  clientId: string,
  clientSecret: string,
  account?: string,
): Promise<OAuthTokens> {
  const suite = suiteOf(platformId)
  const { service, redirectUri, authorizationEndpoint, tokenEndpoint, scopes, heading } = suite
  return signInWithBrowser({
    redirectUri,
    authorizationEndpoint,
    parameters: {
      client_id: clientId,
      scope: scopes,
      ...suite.consent,
      ...(account ? { login_hint: account } : suite.anyAccount),
    },
    exchange: async (code, verifier) => {
      const tokens = await requestTokens(tokenEndpoint, service, {
        code,
        client_id: clientId,
        client_secret: clientSecret,
        redirect_uri: redirectUri,
        grant_type: 'authorization_code',
        code_verifier: verifier,
      })
      const signedIn = await readAccount(platformId, tokens.access_token).catch(error => {
        // If the service doesn't say who has signed in, a new connection can be used all the same.
        if (account || !(error instanceof HttpError) || error.status === null) throw error
        return suite.accountIn({})
      })
      // Agents would otherwise work in another mailbox than the one that the connection names.
      if (account && !isSameAccount(signedIn.userEmail, account)) {
        throw new ExplainedError(
          `You signed in as ${signedIn.userEmail}, but this connection is for ${account}. Try again with that account, or add the other one with “+ Add platform”.`,
        )
      }
      return {
        accessToken: tokens.access_token,
        refreshToken: tokens.refresh_token,
        expiresAt: expiryOf(tokens),
        scope: tokens.scope,
        ...signedIn,
      }
    },
    connected: ({ userEmail }) => ({ heading, account: userEmail }),
    refused: suite.refused,
    unheard: suite.unheard,
    timedOut: 'Authorization timed out. Please try again.',
  })
}

export function refreshSuiteTokens(
  platformId: string,
  clientId: string,
  clientSecret: string,
  refreshToken: string,
): Promise<TokenAnswer> {
  const { tokenEndpoint, service, refresh } = suiteOf(platformId)
  return requestTokens(tokenEndpoint, service, {
    client_id: clientId,
    client_secret: clientSecret,
    refresh_token: refreshToken,
    grant_type: 'refresh_token',
    ...refresh,
  })
}

/** Who has signed in with this token. */
export async function readAccount(platformId: string, accessToken: string): Promise<Account> {
  const { profile, service, accountIn } = suiteOf(platformId)
  return accountIn(
    await getJson<Profile>(profile, { service, headers: { authorization: `Bearer ${accessToken}` } }),
  )
}
