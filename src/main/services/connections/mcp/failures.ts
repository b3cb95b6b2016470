import { ExplainedError } from '../../../frame/errors/index.ts'
import { isSecretAddress } from '../secretAddress.ts'

/** The server hasn't taken the request, so it had no effect and can be sent again on a new connection. */
export class NotTaken extends ExplainedError {
  override readonly name = 'NotTaken'
}

/** The server has refused the request. The connection itself still works. */
export class Refused extends ExplainedError {
  override readonly name = 'Refused'
}

/** The server wants the user to sign in, for the first time or again. */
export class OAuthRequiredError extends ExplainedError {
  override readonly name = 'OAuthRequiredError'
  /** The address at which the server says how to sign in. */
  readonly resourceMetadataUrl: string
  /** What the user has to consent to, if the server says so. */
  readonly scope: string | undefined
  /** Whether the token is valid but doesn't allow enough. Renewing it would then not help. */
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

/** The server no longer knows a key with which it has worked. A sign-in wouldn't help: only the user can enter a new key. */
export class KeyRefused extends OAuthRequiredError {
  override readonly sentence: string

  constructor(server: URL, options?: ErrorOptions) {
    super(server, '', options)
    this.sentence = `${server.host} no longer accepts the key of this connection. Enter a new one under “Configure” on its card in Settings → Connections.`
  }
}

/** A named server asks who the user is, and doesn't get the key, which is for another one. That says nothing of the connection. */
export class KeyWithheld extends OAuthRequiredError {
  override readonly sentence: string

  constructor(server: URL, options?: ErrorOptions) {
    super(server, '', options)
    this.sentence = `${server.host} asks for a key or a sign-in of its own. Add it under Settings → Connections with “+ Add platform” as a Custom MCP Server.`
  }
}

export const wantsMoreScope = (challenge: string): boolean =>
  parameterIn(challenge, 'error') === 'insufficient_scope'

const WELL_KNOWN = '/.well-known/oauth-protected-resource'

/**
 * The addresses at which a server may describe its sign-in, for when it doesn't name one. An address with a secret in
 * it is tried last.
 */
export function metadataAddresses(server: URL): [string, ...string[]] {
  const root = `${server.origin}${WELL_KNOWN}`
  const own = `${root}${server.pathname.replace(/\/$/, '')}`
  return isSecretAddress(server) ? [root, own] : [own, root]
}

/** A parameter of the header. They can stand in any order, with quotes or without. */
function parameterIn(challenge: string, name: string): string | undefined {
  const [, quoted, plain] =
    new RegExp(`\\b${name}\\s*=\\s*(?:"([^"]*)"|([^\\s,"]+))`, 'i').exec(challenge) ?? []
  return quoted ?? plain
}
