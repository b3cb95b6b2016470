/*
 * Passes a text on to be recorded for one agent, and reports whether it is in effect. `namedAgent`
 * has to settle on a single agent first; if it can't, it throws before anything is requested. The
 * source is worked out here: a valid web address counts as the web, anything else as the chief.
 * Finally `gated` decides what the model is told to say, so that a text waiting for approval isn't
 * reported as done.
 */
import type { Agent } from '../../../../contract/index.ts'
import { isByStrangers } from '../../../../contract/workOf.ts'
import { requestHrCuration } from '../../../agentWork/hr/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { fold } from '../../../frame/text/index.ts'
import { getAgent, listAgents } from '../../../records/agents/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { matchByIdOrName } from '../parameters/index.ts'
import { textParam } from './emitter.ts'

const MIN_NAME = 4
/**
 * Ends each refusal in `namedAgent`. That holds because all of them are thrown before the request.
 */
const NOTHING = 'Nothing was recorded.'

export async function agentCurate(params: CapabilityParams, { workspaceId, workOf = '' }: DispatchContext) {
  const agent = namedAgent(textParam(params.agentName)?.trim() ?? '', workspaceId)
  const content = textParam(params.content) ?? ''
  // Trimmed only for the count in the log and for the answer. The request gets `content` as it
  // came.
  const entry = content.trim()
  const address = pageAddress(textParam(params.sourceUrl)?.trim() ?? '')

  // The model can't choose the source, or it could present its own words as the user's.
  const source = address ? ({ kind: 'web', ref: address } as const) : ({ kind: 'chief' } as const)
  const result = requestHrCuration({
    targetAgentId: agent.id,
    content,
    isByStrangers: isByStrangers(workOf),
    source,
  })
  if (!result.ok) throw new ExplainedError(result.reason)

  const { file, gated } = result
  console.log(
    `[HR:curate] ${agent.name} ← ${entry.length} chars via Chief${address && ` (from ${address})`} → ${file}` +
      (gated ? ' [GATED — not in effect]' : ''),
  )
  return {
    agent: agent.name,
    file,
    recorded: !gated,
    gated,
    entry,
    via: address ? `Chief, from ${address}` : 'Chief',
    note: gated
      ? `NOT in effect yet. This is queued for the user's approval before it reaches ${agent.name}'s ${file}. Tell the user it is waiting on them — do NOT report it as done.`
      : `Recorded in ${agent.name}'s ${file}, stamped as coming via you (not as the user's own words). Tell the user what you recorded and for whom.`,
  }
}

function namedAgent(name: string, workspaceId: string): Agent {
  const agents = listAgents(workspaceId).map(({ id, name, role }) => ({ id, name, about: role.jobTitle }))
  // Short names are only accepted if they are complete, such as Ana, राम or たいき.
  const isWhole = agents.some(agent => fold(agent.name) === fold(name))
  // With an agent called Maria, “Mar” has three characters and is no whole name, so it is refused,
  // while “Mari” goes on to the matching. A blank name is refused here too, unless an agent's name
  // folds to the same.
  if (name.length < MIN_NAME && !isWhole) {
    throw new ExplainedError(
      `'${name || '(blank)'}' is too short to safely identify one agent — say the agent's full name. ${NOTHING}`,
    )
  }
  const match = matchByIdOrName(name, agents, 'agent')
  if ('error' in match) throw new ExplainedError(`${match.error} ${NOTHING}`)
  // The match only gives an id from the list, so the full record is fetched, and its absence is an
  // error of its own.
  const agent = getAgent(match.id)
  if (!agent) throw new ExplainedError(`No agent with id '${match.id}' exists. ${NOTHING}`)
  return agent
}

/** Whatever is no web address is dropped. */
const pageAddress = (text: string) => (isHttpUrl(text) ? text : '')

/**
 * Line breaks are tested on the raw text because the URL parser drops them: an address with one
 * inside would parse, and the break would stay in the source and in the log.
 */
export function isHttpUrl(text: string): boolean {
  if (/[\r\n]/.test(text) || !URL.canParse(text)) return false
  return ['http:', 'https:'].includes(new URL(text).protocol)
}
