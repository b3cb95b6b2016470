import type { AddressName } from '../../src/main/addresses/index.ts'
import { type Refusals, signInAt } from './accounts.ts'
import { serve } from './serve.ts'

const said = (code: number, reason: string) => `AADSTS${code}: ${reason}\r\nTrace ID: 0a1b\r\nTimestamp: now`

const REFUSALS: Refusals = {
  noSecret: [401, 'invalid_client', said(7000218, 'The request body must contain client_secret.')],
  wrongSecret: [401, 'invalid_client', said(7000215, 'Invalid client secret provided.')],
  badCode: [400, 'invalid_grant', said(70008, 'The provided authorization code has expired.')],
  deadToken: [400, 'invalid_grant', said(700082, 'The refresh token has expired due to inactivity.')],
}

/** Microsoft's sign-in, and the profile of who has signed in. They refuse what the real ones refuse. */
export async function startMicrosoft() {
  const signIn = signInAt({
    refusals: REFUSALS,
    renews: true,
    named: scope => (scope.includes('.') ? `https://graph.microsoft.com/${scope}` : scope),
  })
  const url = await serve(request => {
    const page = new URL(request.url)
    if (page.pathname === '/common/oauth2/v2.0/authorize') return signIn.consent(page)
    if (page.pathname === '/common/oauth2/v2.0/token') return signIn.tokens(request)
    const grant = signIn.grantOf(request)
    if (!grant || page.pathname !== '/v1.0/me') {
      const error = { code: 'InvalidAuthenticationToken', message: 'Access token has expired.' }
      return Response.json({ error }, { status: 401 })
    }
    // A personal account, which has no mail.
    const { email, name } = grant.account
    return Response.json({ mail: null, userPrincipalName: email, displayName: name })
  })
  return {
    ...signIn,
    addresses: {
      'microsoft-sign-in': url,
      'microsoft-graph': url,
    } satisfies Partial<Record<AddressName, string>>,
  }
}
