import { handle } from '../messages/index.ts'
import { listPlatformCredentials } from './credentials.ts'

export function registerConnectionHandlers(): void {
  // No sign-in grants anything yet, so there are no scopes to tell.
  handle('platform:list', workspaceId =>
    listPlatformCredentials(workspaceId).map(credential => ({ ...credential, grantedScopes: '' })),
  )
}
