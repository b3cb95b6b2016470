import type { RouteDecision, WebPlatformPermission } from '../../../contract/index.ts'
import { isAccountNamed } from '../../../contract/texts.ts'
import { fold, isMentioned } from '../../frame/text/index.ts'
import { getAgent } from '../../records/agents/index.ts'
import {
  answerWithFailover,
  type ChatMessage,
  objectIn,
  resolveProvider,
  type Whose,
} from '../asking/index.ts'

/** One of the user's accounts at a connected service. */
export interface ConnectedPlatform {
  /** The account's credential id. */
  readonly id: string
  readonly platformId: string
  readonly name: string
}

/**
 * Words that name a service. The blanks around some of them belong to the word, so that it isn't found within others.
 */
const KEYWORDS: Readonly<Record<string, readonly string[]>> = {
  github: ['github', 'repo', 'repos', 'repository', 'pull request', ' pr ', 'issue', 'commit', 'branch'],
  notion: ['notion', 'notion page', 'notion db', 'notion database'],
  stripe: ['stripe', 'subscription', 'invoice', 'invoices', 'payment', 'charge', 'customer', 'billing'],
}

/**
 * Decides whether an instruction runs on a connected service or is answered by a model. To decide, it is only shown to
 * a model that may do the task itself.
 */
export async function routeTask(
  instruction: string,
  platforms: readonly ConnectedPlatform[],
  whose: Whose,
): Promise<RouteDecision> {
  if (platforms.length === 0) {
    return { route: 'ai', confidence: 'high', reason: 'No platforms connected', method: 'fallback' }
  }
  const open = withoutUnnamed(instruction, platforms)
  try {
    return await askForAll(instruction, whose, each => aiRoute(instruction, open, each))
  } catch (error) {
    console.warn('[Router] AI routing failed, falling back to keywords:', error)
    return keywordRoute(instruction, open)
  }
}

/**
 * Asks for all who may get a request. If nobody answers whom all of them may use, it is asked for those alone whose services
 * it names, then for the likeliest of them, or else for its own agent: their provider reads it next anyway.
 */
export async function askForAll<T>(
  request: string,
  whose: Whose,
  ask: (whose: Whose) => Promise<T>,
): Promise<T> {
  const isNamed = ({ platformId, platformName }: WebPlatformPermission) =>
    hasKeyword(platformId, request) || isMentioned(fold(platformName), fold(request))
  const named = whose.shows?.filter(({ id = '' }) => getAgent(id)?.webPlatformPermissions.some(isNamed)) ?? []
  const agent = named.find(({ id }) => id === whose.agent?.id) ?? named[0] ?? whose.agent
  const asked = new Set<string | undefined>()
  let failure: unknown
  for (const each of [whose, { ...whose, agent, shows: named }, { ...whose, agent, shows: [] }]) {
    const provider = resolveProvider('text', each)?.config.id
    if (asked.has(provider)) continue
    asked.add(provider)
    try {
      return await ask(each)
    } catch (error) {
      failure ??= error
    }
  }
  throw failure
}

/**
 * If the user has several accounts at a service and the instruction names one, only that one is left. A number before a word
 * can count that: “Create in Notion 2 pages.” Then the model decides, and only if it can't, the named one comes first.
 */
function withoutUnnamed(
  instruction: string,
  platforms: readonly ConnectedPlatform[],
): readonly ConnectedPlatform[] {
  const isNamed = (platform: ConnectedPlatform) => isAccountNamed(platform, instruction)
  const uncounted = instruction.replace(/\d+(?= \p{L})/gu, '#')
  const clear = platforms.filter(platform =>
    isAccountNamed(platform, /\d$/.test(platform.name) ? uncounted : instruction),
  )
  const chosen = new Set(clear.map(({ platformId }) => platformId))
  return platforms
    .filter(platform => isNamed(platform) || !chosen.has(platform.platformId))
    .toSorted((a, b) => Number(isNamed(b)) - Number(isNamed(a)))
}

export async function aiRoute(
  instruction: string,
  platforms: readonly ConnectedPlatform[],
  whose: Whose,
): Promise<RouteDecision> {
  let messages: readonly ChatMessage[] = [{ role: 'user', content: routingPrompt(instruction, platforms) }]
  // Small models like to explain themselves first. Asked once more, they mostly decide.
  for (let tries = 0; tries < 2; tries++) {
    const answer = await answerWithFailover(
      'text',
      { messages, maxTokens: 200 },
      { caller: 'taskRouter', ...whose },
    )
    const decision = decisionIn(answer, platforms)
    if (decision) return decision
    messages = [...messages, { role: 'assistant', content: answer }, { role: 'user', content: UNREADABLE }]
  }
  throw new Error('The answer holds no decision')
}

const UNREADABLE = "That can't be read as a decision. Answer with ONLY the JSON object."

const hasKeyword = (platformId: string, instruction: string): boolean =>
  KEYWORDS[platformId]?.some(word => instruction.toLowerCase().includes(word)) ?? false

export function keywordRoute(instruction: string, platforms: readonly ConnectedPlatform[]): RouteDecision {
  const match = platforms.find(({ platformId }) => hasKeyword(platformId, instruction))
  if (!match) {
    return {
      route: 'ai',
      confidence: 'high',
      reason: 'No keyword match — routing to AI',
      method: 'keyword',
    }
  }
  return {
    route: 'platform',
    platformId: match.platformId,
    platformCredentialId: match.id,
    confidence: 'high',
    reason: `Keyword match for ${match.name}`,
    method: 'keyword',
  }
}

/**
 * What the model has decided; null if that can't be read. Models also name accounts that don't exist, so the account is looked up.
 */
function decisionIn(answer: string, platforms: readonly ConnectedPlatform[]): RouteDecision | null {
  const parsed = objectIn(answer)
  if (typeof parsed === 'string') return null
  const { route, reason } = parsed
  if (route !== 'platform' && route !== 'ai') return null
  const decision = {
    confidence: parsed.confidence === 'high' ? 'high' : 'low',
    reason: String(reason ?? ''),
    method: 'ai',
  } as const
  if (route === 'ai') return { route, ...decision }

  const accounts = platforms.filter(({ platformId }) => platformId === parsed.platformId)
  const account = accounts.find(({ id }) => id === parsed.platformCredentialId) ?? accounts[0]
  if (!account) {
    return {
      route: 'ai',
      confidence: 'low',
      reason: 'Router returned unknown platform — defaulted to AI',
      method: 'ai',
    }
  }
  return { route, platformId: account.platformId, platformCredentialId: account.id, ...decision }
}

const routingPrompt = (instruction: string, platforms: readonly ConnectedPlatform[]) => `\
You are a task router for DuvevOV. Given a user instruction and a list of connected platforms, decide how to route the task.

Connected platforms:
${platforms.map(({ name, platformId, id }) => `- ${name} (platformId: "${platformId}", credentialId: "${id}")`).join('\n')}

User instruction: "${instruction}"

Answer with ONLY a JSON object, with no markdown and no explanation:
{
  "route": "platform" or "ai",
  "platformId": "id from the list, only for the platform route, otherwise omitted",
  "platformCredentialId": "credentialId from the list, only for the platform route, otherwise omitted",
  "confidence": "high" or "low",
  "reason": "one sentence"
}

Rules:
- Use "platform" only when the instruction clearly requires fetching or acting on live data of one of the connected platforms.
- Use "ai" for general questions, writing, analysis, summarization, planning and anything else that needs no live platform call.
- Use only ids that appear exactly in the list above.
- When uncertain, use "ai".`
