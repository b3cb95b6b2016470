import { ACTION_TAG, CALL_TAGS, NAME_END } from './calls.ts'

const SIGNS = new RegExp(
  `<(?=/?(?:${CALL_TAGS.join('|')})${NAME_END})|\\[(?=capability_result\\]|removed:)`,
  'gi',
)

/** Text that the model hasn't written, in a form in which it can't be read as a call or as a message of the system. */
export const disarmCalls = (text: string): string => text.replace(SIGNS, '$& ')

export interface Unquoted {
  readonly reply: string
  /** Whether an action in it was only repeated from what the model had read. */
  readonly isQuoting: boolean
}

const CLOSING = `</${ACTION_TAG}>`
const BLOCK = new RegExp(`<${ACTION_TAG}>([\\s\\S]*?)${CLOSING}`, 'g')
/** The tags of an action as they stand in a text, also if `disarmCalls` has changed them. */
const OPENED = new RegExp(`< ?${ACTION_TAG}>`, 'i')
const CLOSED = new RegExp(`< ?/${ACTION_TAG}>`, 'i')

/**
 * An action that stands word for word in what the model was given for this reply is somebody else's, whoever passes
 * it on. It becomes plain text.
 */
export function withoutQuotedCalls(reply: string, given: readonly string[]): Unquoted {
  const last = reply.lastIndexOf(CLOSING)
  if (last < 0) return { reply, isQuoting: false }
  const end = last + CLOSING.length
  const others = new Set(given.flatMap(actionsIn))
  let isQuoting = false
  const text = reply.slice(0, end).replace(BLOCK, (block, content: string) => {
    if (!others.has(bare(content))) return block
    isQuoting = true
    return content
  })
  return { reply: text + reply.slice(end), isQuoting }
}

/** Whether texts that the model didn't write call this capability: it may only be passing their wish on. */
export const isCapabilityCalledIn = (given: readonly string[], id: string): boolean =>
  given.flatMap(actionsIn).some(action => action.includes(`id:${bare(id)}`))

/** The actions that stand in a text, also those that were cut off with it. */
const actionsIn = (text: string): string[] =>
  text
    .split(OPENED)
    .slice(1)
    .map(rest => bare(String(rest.split(CLOSED, 1)[0])))

/** A text without everything that changes when it is wrapped, indented, escaped or quoted. */
const bare = (text: string) => text.replace(/&(?:quot|apos|#34|#39);|["'`“”>\\\s]/g, '')
