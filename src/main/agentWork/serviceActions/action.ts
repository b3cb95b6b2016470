import type { MCPTool } from '../../../contract/index.ts'
import { clipLine, splitSentences } from '../../frame/text/index.ts'

export type Input = Readonly<Record<string, unknown>>

export const isRecord = (value: unknown): value is Input => typeof value === 'object' && value !== null

/**
 * What an action does to what is stored at the service: nothing, or it only adds to it, or it does something that can't
 * be taken back, such as sending a mail. Whatever else there is may delete or overwrite.
 */
export type Effect = (typeof EFFECTS)[number]

const EFFECTS = ['reads', 'adds', 'acts', 'overwrites'] as const

export const isWorse = (effect: Effect, than: Effect): boolean =>
  EFFECTS.indexOf(effect) > EFFECTS.indexOf(than)

/**
 * What the user calls values of an input that they can't read, such as ids and the numbers of rows. Each stands under the
 * names of the fields that lead to it, with points between them.
 */
export type Called = Readonly<Record<string, string>>

/** Something that can be done in a service: a tool of its MCP server, or an action of its own interface. */
export interface Offer extends MCPTool {
  readonly effect: Effect
  /** Only if it creates something: the action that later runs of the same step use to change that. */
  readonly laterAs?: string
  /** Whether it takes all that there is to add at once, such as several rows. */
  readonly takesAll?: boolean
}

/** Something about to be done, settled to its last detail. Nothing has been sent yet. */
export interface Action extends Pick<Offer, 'name' | 'description' | 'effect' | 'annotations'> {
  /** The service, such as `gmail`, and the account at it. */
  readonly platformId: string
  readonly credentialId: string
  readonly route: 'mcp' | 'rest'
  readonly input: Input
  /** What the action is done to, by the name that the user knows, if that can be found. */
  readonly target?: string
  /** The present values of the fields that would be replaced. */
  readonly present?: Input
  readonly called?: Called
}

/**
 * What users read in place of a name such as `events.patch`. What an MCP server says of its tools could reassure them, so
 * these keep their names.
 */
export function actionNameForUser({
  name,
  description = '',
  route,
}: Pick<Action, 'name' | 'description' | 'route'>): string {
  const [first = ''] = route === 'rest' ? splitSentences(description) : []
  return clipLine(first.replace(/\.$/, '') || name, 80)
}

const ADDS = /^(add|append|copy|create|draft|import|insert|quick|upload)$/
const SENDS = /^(comment|forward|invite|post|publish|reply|send|share)$/
/** Whom a file or a calendar is shared with is called a permission there, or an entry of its ACL. */
const SHARED = /^(acl|permissions?)$/
const ACTS = /^(label|unlabel)$/
const OVERWRITES =
  /^(archive|clear|close|delete|edit|empty|merge|modify|move|overwrite|patch|put|remove|rename|replace|reset|set|trash|update|write)$/

/** The words of which a name is made, such as `createIssue` and `events.insert`. */
export const wordsInName = (name: string): string[] =>
  name
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .toLowerCase()
    .split(/[^a-z]+/)

const says = (name: string, pattern: RegExp): boolean => wordsInName(name).some(word => pattern.test(word))

/**
 * Whether a name says that something is changed which is there, and nothing new is made, as `create_or_update` does. Many names
 * say nothing of it, such as `place_order`.
 */
export const overwritesWithoutAdding = (name: string): boolean => says(name, OVERWRITES) && !says(name, ADDS)

/** The effect of an action, by the words in its name. If several fit, the worst counts. */
export function effectByName(name: string): Effect {
  if (says(name, OVERWRITES)) return 'overwrites'
  if (says(name, SENDS) || says(name, ACTS)) return 'acts'
  // Others, such as `revoke_permission`, can take one away.
  if (!says(name, ADDS)) return 'overwrites'
  return says(name, SHARED) ? 'acts' : 'adds'
}

/**
 * The effect of a server's tool. What the server says counts, though many call their tools for sending harmless. If it says
 * nothing, the tool may delete or overwrite, whatever its name is.
 */
export function effectOfTool({ name, annotations = {} }: MCPTool): Effect {
  const { readOnlyHint, destructiveHint } = annotations
  if (readOnlyHint === true) return 'reads'
  if (destructiveHint === true) return 'overwrites'
  if (destructiveHint === false) return says(name, SENDS) || says(name, SHARED) ? 'acts' : 'adds'
  return effectByName(name) === 'overwrites' ? 'overwrites' : 'acts'
}
