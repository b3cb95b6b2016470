import type { PlatformCatalogEntry } from '../../../contract/index.ts'
import { address } from '../../frame/addresses/index.ts'

type Suite = Required<
  Pick<
    PlatformCatalogEntry,
    | 'isSuite'
    | 'suiteApps'
    | 'oauthHelpText'
    | 'oauthButtonLabel'
    | 'credentialPlaceholders'
    | 'scopeProductMap'
  >
>

/**
 * The text tells users to mark their client for agents. Google's own MCP servers refuse one without the mark, and it
 * can't be added later.
 */
export const GOOGLE_SUITE: Suite = {
  isSuite: true,
  suiteApps: ['Gmail', 'Drive', 'Docs', 'Sheets', 'Slides', 'Calendar', 'Meet'],
  oauthHelpText:
    'Google Cloud Console → APIs & Services → Credentials → your OAuth 2.0 Client ID → copy both values. ' +
    'When you create the client, choose the type “Desktop app” and tick “Use this client for an AI-powered agent”. ' +
    'Also enable the API of each product in the same project. Under Audience, press “Publish app”: while it is in ' +
    '“Testing”, Google ends each sign-in after seven days.',
  oauthButtonLabel: '🔑 Connect with Google',
  credentialPlaceholders: { clientId: 'xxxxx.apps.googleusercontent.com', clientSecret: 'GOCSPX-…' },
  scopeProductMap: {
    gmail: 'Gmail',
    'mail.google.com': 'Gmail',
    drive: 'Drive',
    documents: 'Docs',
    spreadsheets: 'Sheets',
    presentations: 'Slides',
    calendar: 'Calendar',
    'meetings.space': 'Meet',
  },
}

export const MICROSOFT_SUITE: Suite = {
  isSuite: true,
  suiteApps: ['Mail', 'Calendar', 'Files'],
  oauthHelpText:
    'Azure portal → App registrations → your app → Certificates & secrets → New client secret. ' +
    'Copy the Application (client) ID and the secret value. Register the app for accounts in any organisation and ' +
    `personal accounts, with the platform “Web” and the redirect ${address('microsoft-callback')}.`,
  oauthButtonLabel: '🔑 Connect with Microsoft',
  credentialPlaceholders: {
    clientId: 'xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx',
    clientSecret: 'x'.repeat(42),
  },
  scopeProductMap: { 'Mail.': 'Mail', 'Calendars.': 'Calendar', 'Files.': 'Files' },
}
