import type { AppWindow } from '../window.ts'
import { CLIENT } from './accounts.ts'
import type { startGoogle } from './google.ts'

/** The user's calendar, without the way through the browser. */
export const connectCalendar = ({ page }: AppWindow, google: Awaited<ReturnType<typeof startGoogle>>) =>
  page.evaluate(
    ([secrets]) =>
      window.tavik.platforms.add(
        {
          workspaceId: 'ws-default',
          platformId: 'google_workspace',
          platformName: 'Google',
          platformIcon: '',
          category: 'productivity',
          authType: 'oauth2',
          alias: 'Google',
        },
        '',
        secrets,
      ),
    [
      {
        accessToken: google.issue(['calendar']),
        grantedScopes: 'calendar',
        expiresAt: new Date(Date.now() + 86_400_000).toISOString(),
        clientId: CLIENT.id,
      },
    ] as const,
  )
