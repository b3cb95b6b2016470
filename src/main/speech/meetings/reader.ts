import type { MeetingRow, ProviderConfig } from '../../../contract/index.ts'
import { THIS_COMPUTER } from '../../../contract/providers.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { type CallOptions, chooseProvider, resolveProvider, runsInCloud } from '../../models/asking/index.ts'
import { getAgent } from '../../records/agents/index.ts'

/** Which providers a request about a meeting may go to. */
export type Reader = Pick<CallOptions, 'providerId' | 'staysLocal'>

/** The name under which the minutes ask for a provider. */
export const MINUTES_CALLER = 'meeting-minutes'

const MINUTES = { caller: MINUTES_CALLER, agent: null }

/** Models count as local in the user's own network, too. */
const isHere = ({ baseUrl }: ProviderConfig) =>
  !baseUrl || THIS_COMPUTER.test(URL.parse(baseUrl)?.hostname ?? '')

/**
 * Who would write the minutes now, or do an agent's task of them. A model on this computer that isn't running leaves the
 * minutes to the next.
 */
export async function minutesWriter(agentId?: string) {
  const options = { ...MINUTES, agent: agentId ? getAgent(agentId) : null }
  const first = resolveProvider('text', options)
  if (!first) return null
  const isAsked = agentId || first.config.type === 'cloud' || (await first.adapter.isAvailable())
  const next = isAsked ? null : resolveProvider('text', { ...options, excludeIds: [first.config.id] })
  const { config, adapter, model } = next ?? first
  const isLocal = isHere(config) && !(await runsInCloud(adapter, model))
  return { id: config.id, name: config.name, isLocal }
}

/** Who may read a meeting. `named` is the provider elsewhere to which its user has just agreed. */
export function readerOf({ mayLeave }: Pick<MeetingRow, 'mayLeave'>, named?: string): Reader {
  if (mayLeave) return {}
  if (named) return { providerId: named }
  const here = resolveProvider('text', { ...MINUTES, staysLocal: true })
  if (here && isHere(here.config)) return { providerId: here.config.id, staysLocal: true }
  const { name } = chooseProvider('text', MINUTES).config
  throw new ExplainedError(
    `What was said was to stay on this computer, and only ${name} is ready to read it.`,
  )
}
