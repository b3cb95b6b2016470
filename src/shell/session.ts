import type { Session } from 'electron'
import type { WebContents } from './window/web-contents.ts'

type RequestHandler = Parameters<Session['setPermissionRequestHandler']>[0]
let handler: RequestHandler = null

export const session: { readonly defaultSession: Pick<Session, 'setPermissionRequestHandler'> } = {
  defaultSession: {
    setPermissionRequestHandler(next) {
      handler = next
    },
  },
}

/** What the application answers to a page. Without a handler everything is granted. */
export function mayUseMedia(contents: WebContents, mediaTypes: ('audio' | 'video')[]): Promise<boolean> {
  const asked = handler
  if (!asked) return Promise.resolve(true)
  const url = contents.getURL()
  const details = {
    isMainFrame: true,
    requestingUrl: url,
    securityOrigin: new URL('/', url).href,
    mediaTypes,
  }
  return new Promise(resolve => asked(contents as never, 'media', resolve, details))
}
