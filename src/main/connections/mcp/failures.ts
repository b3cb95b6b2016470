import { ExplainedError } from '../../errors/index.ts'
import { isSecretAddress } from '../secretAddress.ts'

/** The server did not take the request, which can't have been carried out: it may be sent again, on a new connection. */
export class NotTaken extends ExplainedError {
  override readonly name = 'NotTaken'
}

/** The server answers that it won't; the connection is as good as before. */
export class Refused extends ExplainedError {
  override readonly name = 'Refused'
}

/** The server wants the user to sign in, for the first time or again. */
export class OAuthRequiredError extends ExplainedError {
  override readonly name = 'OAuthRequiredError'
  /** Where the server says how to sign in. */
  readonly resourceMetadataUrl: string
  /** What the user has to consent to, as far as the server tells. */
  readonly scope: string | undefined
  /** The token is good, but opens too little: another one of the same sign-in would be of no use. */
  readonly wantsMore: boolean

  /** `challenge` is the WWW-Authenticate header of the server's answer. */
  constructor(server: URL, challenge = '', options?: ErrorOptions) {
    const resourceMetadataUrl = parameterIn(challenge, 'resource_metadata') ?? metadataAddresses(server)[0]
    super(
      `OAuth required — resource metadata: ${resourceMetadataUrl}`,
      `${server.host} asks you to sign in. Press “Verify MCP” on its card under Settings → Connections.`,
      options,
    )
    this.resourceMetadataUrl = resourceMetadataUrl
    this.scope = parameterIn(challenge, 'scope')
    this.wantsMore = wantsMoreScope(challenge)
  }
}

export const wantsMoreScope = (challenge: string): boolean =>
  parameterIn(challenge, 'error') === 'insufficient_scope'

const WELL_KNOWN = '/.well-known/oauth-protected-resource'

/** Where a server may say how to sign in, unless it names a place. A place with a secret in it comes last. */
export function metadataAddresses(server: URL): [string, ...string[]] {
  const root = `${server.origin}${WELL_KNOWN}`
  const own = `${root}${server.pathname.replace(/\/$/, '')}`
  return isSecretAddress(server) ? [root, own] : [own, root]
}

/** They come in any order, in quotes or without. */
function parameterIn(challenge: string, name: string): string | undefined {
  const [, quoted, plain] =
    new RegExp(`\\b${name}\\s*=\\s*(?:"([^"]*)"|([^\\s,"]+))`, 'i').exec(challenge) ?? []
  return quoted ?? plain
}
