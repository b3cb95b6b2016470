import { ACTION_TAG, CALL_TAGS, NAME_END } from './tags.ts'

const SIGNS = new RegExp(
  `<(?=/?(?:${CALL_TAGS.join('|')})${NAME_END})|\\[(?=capability_result\\]|removed:)`,
  'gi',
)

/** A text that the model didn't write, as it may read it: nothing in it works as a call, or as a word of the engine. */
export const asData = (text: string): string => text.replace(SIGNS, '$& ')

export interface Unquoted {
  readonly reply: string
  /** Whether an action in it was only repeated from what the model had read. */
  readonly isQuoting: boolean
}

const CLOSING = `</${ACTION_TAG}>`
const BLOCK = new RegExp(`<${ACTION_TAG}>([\\s\\S]*?)${CLOSING}`, 'g')

/**
 * An action that stands word for word in what the model was given is somebody else's, whoever passes it on. It becomes
 * plain text.
 */
export function unquoted(reply: string, given: readonly string[]): Unquoted {
  const last = reply.lastIndexOf(CLOSING)
  if (last < 0) return { reply, isQuoting: false }
  const end = last + CLOSING.length
  const read = given.map(bare)
  let isQuoting = false
  const text = reply.slice(0, end).replace(BLOCK, (block, content: string) => {
    const action = bare(content)
    if (!action.includes('id:') || !read.some(each => each.includes(action))) return block
    isQuoting = true
    return content
  })
  return { reply: text + reply.slice(end), isQuoting }
}

/** Without all that changes when a text is wrapped, indented, escaped or quoted. */
const bare = (text: string) => text.replace(/&(?:quot|apos|#34|#39);|["'`“”>\\\s]/g, '')
