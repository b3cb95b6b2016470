import { handle } from '../messages/index.ts'
import { getMCPPlatforms, PLATFORM_CATALOG } from './catalogue.ts'
import { listPlatformCredentials } from './credentials.ts'
import { cancelSignIns } from './oauth/signIn.ts'

export function registerConnectionHandlers(): void {
  handle('platform:catalog', () => [...PLATFORM_CATALOG])
  handle('platform:mcpList', getMCPPlatforms)
  handle('platform:cancelSignIn', cancelSignIns)
  // No sign-in grants anything yet, so there are no scopes to tell.
  handle('platform:list', workspaceId =>
    listPlatformCredentials(workspaceId).map(credential => ({ ...credential, grantedScopes: '' })),
  )
}
