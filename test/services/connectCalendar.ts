import type { AppWindow } from '../window.ts'
import { CLIENT } from './accounts.ts'

/** Connects a calendar of the user, without the sign-in in the browser. */
export const connectCalendar = (
  { page }: AppWindow,
  service: { issue(scopes: string[]): string },
  platformId = 'google_workspace',
  alias = 'Google',
) =>
  page.evaluate(
    ([platformId, alias, secrets]) =>
      window.tavik.platforms.add(
        {
          workspaceId: 'ws-default',
          platformId,
          platformName: alias,
          platformIcon: '',
          category: 'productivity',
          authType: 'oauth2',
          alias,
        },
        '',
        secrets,
      ),
    [
      platformId,
      alias,
      {
        accessToken: service.issue(['calendar']),
        grantedScopes: 'calendar Calendars.Read',
        expiresAt: new Date(Date.now() + 86_400_000).toISOString(),
        clientId: CLIENT.id,
      },
    ] as const,
  )
