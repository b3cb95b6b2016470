// biome-ignore-all lint/suspicious/noTemplateCurlyInString: a call fills the placeholders in
import type { CapabilityDescriptor } from '../types.ts'
import { leaveToUser, param, press } from './parts.ts'

/**
 * Describes the paths through the settings for viewing, adding, testing and removing model
 * providers and connected platforms. The steps open the settings first, then the matching section,
 * and only then reach for a control of one entry. Adding a provider stops at the API key and
 * declares no parameters, so a key never travels through a call. Both removals carry the
 * `destructive` gate and end in a handoff, which `effectOfCapability` reads as `shows`, because
 * the row itself removes nothing.
 */
const provider = param('provider', 'providerRef', 'the model provider, by name or id')
/**
 * Fills `${connection}` in the test and remove controls: with `c7` put in,
 * `settings.test.${connection}` becomes `settings.test.c7`. Renaming the parameter means renaming
 * the placeholder in both ids. The two test rows differ in their effect: `connection.test` sets
 * `readsBack` and so counts as `reads`, while `provider.test` states `starts`. Without those
 * fields both would end up as `changes`, since their last step is a plain press.
 */
const connection = param('connection', 'connectionRef', 'the connection, as it is listed')

/** Model providers and connected platforms. */
export const CONNECTION_ROWS: readonly CapabilityDescriptor[] = [
  {
    id: 'providers.view',
    title: 'View providers',
    description: 'Opens Settings → Providers and reads the model providers with their state.',
    gate: 'none',
    read: true,
    params: [],
    steps: [press('app.openSettings', 'settings-open'), press('settings.providers', 'providers')],
  },
  {
    id: 'provider.add',
    title: 'Add a provider',
    description:
      'Opens the form for a new model provider in Settings → Providers and stops at the API key, which only the user enters.',
    gate: 'none',
    params: [],
    steps: [
      press('app.openSettings', 'settings'),
      press('settings.providers', 'providers'),
      press('settings.add-provider-2', 'form'),
      leaveToUser('settings.api-key', 'credential — you enter the API key (human-only)'),
    ],
  },
  {
    id: 'provider.test',
    title: 'Test a provider',
    description: 'Opens Settings → Providers and tests whether the model provider answers.',
    gate: 'none',
    effect: 'starts',
    params: [provider],
    steps: [
      press('app.openSettings', 'settings'),
      press('settings.providers', 'providers'),
      press('settings.on-test.${provider}', 'tested'),
    ],
  },
  {
    id: 'provider.remove',
    title: 'Remove a provider',
    description:
      "Opens Settings → Providers and stops at the model provider's remove button; the user confirms by pressing it.",
    gate: 'destructive',
    params: [provider],
    steps: [
      press('app.openSettings', 'settings'),
      press('settings.providers', 'providers'),
      leaveToUser('settings.remove-4.${provider}', 'destructive — removes the provider config; you confirm'),
    ],
  },
  {
    id: 'connections.view',
    title: 'View connections',
    description:
      'Opens Settings → Connections and reads the connected platforms with their state. The user connects another one there with “+ Add platform”.',
    gate: 'none',
    read: true,
    params: [],
    steps: [press('app.openSettings', 'settings-open'), press('settings.connections', 'connections')],
  },
  {
    id: 'connection.test',
    title: 'Test a connection',
    description:
      'Opens Settings → Connections, tests whether the connected platform answers, and reads what it allows.',
    gate: 'none',
    readsBack: true,
    params: [connection],
    steps: [
      press('app.openSettings', 'settings'),
      press('settings.connections', 'connections'),
      press('settings.test.${connection}', 'tested'),
    ],
  },
  {
    id: 'connection.remove',
    title: 'Remove a connection',
    description:
      "Opens Settings → Connections and stops at the connection's remove button; the user confirms by pressing it.",
    gate: 'destructive',
    params: [connection],
    steps: [
      press('app.openSettings', 'settings'),
      press('settings.connections', 'connections'),
      leaveToUser('settings.remove-2.${connection}', 'destructive — removes the connection; you confirm'),
    ],
  },
]
