import { ExplainedError } from '../../../frame/errors/index.ts'
import type { Action, Input, Offer } from '../action.ts'
import type { Job } from '../job.ts'

export interface Prepared extends Pick<Action, 'input' | 'target' | 'present' | 'called'> {
  /**
   * What was entered in cells that `called` tells. What a formula comes to can change with each day, though nobody has changed
   * anything.
   */
  readonly entered?: unknown
}

/** Only the user can say what is to be done: several things fit a description, or a part of it can’t be done. */
export class Unclear extends ExplainedError {}

/** An action of a service's own interface. */
export interface Operation extends Offer {
  /** Completes what it is done with, and finds the name of what it is done to, before the user is asked. */
  readonly prepare?: (token: string, input: Input) => Promise<Prepared>
  /** `isFromOutside`: a part of the input may be a stranger's text. */
  readonly run: (token: string, input: Input, isFromOutside: boolean) => Promise<unknown>
  /** Whether lists in its fields replace existing ones. */
  readonly replacesLists?: boolean
  /** The field with the target. */
  readonly targetField?: string
}

/** What a service can do without its MCP server. */
export interface Service {
  readonly operations: readonly Operation[]
  /** Whether a job only writes what was handed over, as it is, into a file that is known. No model is needed then. */
  readonly writesInput?: (job: Job) => boolean
  /**
   * Fills in the action that the user has chosen by the words of a job, if no model can be asked. Without one, it finds
   * something to read, if it can.
   */
  readonly byWords: (job: Job) => { readonly name: string; readonly input: Input } | undefined
}

type Fields = Readonly<Record<string, string>>

/** The fields of an action, each a text with what it means. */
export function textFieldsSchema(described: Fields, optional: Fields = {}): Offer['inputSchema'] {
  const properties = Object.entries({ ...described, ...optional }).map(([name, description]) => [
    name,
    { type: 'string', description },
  ])
  return {
    type: 'object',
    properties: Object.fromEntries(properties),
    required: Object.keys(described),
  }
}

/** A field as text, whatever a model has written into it. */
export const textOfField = (input: Input, name: string): string => {
  const value = input[name]
  return typeof value === 'string' ? value.trim() : value === undefined || value === null ? '' : String(value)
}

/** The id in a field, which can also have the address of a document or of a folder. */
export const idInFieldOrLink = (input: Input, name: string): string => {
  const given = textOfField(input, name)
  return /\/(?:d|folders)\/([\w-]+)/.exec(given)?.[1] ?? given
}

const NAMED = /\b(?:titled?|named?|called)[:\s]+(?:["'“](.+?)["'”]|([^\n,.]+))/i
const QUOTED = /„(.+?)[“”]|“(.+?)”|«\s*(.+?)\s*»|»(.+?)«|「(.+?)」|"(.+?)"/

/** The title that a request gives to something new: behind an English word for it, or else what stands in quotes. */
export const titleInRequest = (request: string): string | undefined =>
  (NAMED.exec(request) ?? QUOTED.exec(request))?.slice(1).find(Boolean)?.trim()

/** How many entries of a list are read if nobody says it, and how many at most. */
const [USUAL, MOST] = [20, 200]

export const HOW_MANY = `How many, ${USUAL} when absent. ${MOST}, the most, where the task asks for all`

/**
 * How many entries to read. A time span is read to its end: large numbers there are what models write for the size of a
 * page, and not what the user wants.
 */
export function howManyToRead(input: Input, field: string, isOfSpan = false): number {
  const wanted = Math.trunc(Number(input[field])) || USUAL
  if (wanted > 0 && wanted < USUAL) return wanted
  return isOfSpan ? MOST : Math.min(Math.max(wanted, USUAL), MOST)
}
