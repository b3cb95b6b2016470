import { ACTION_TAG } from './tags.ts'

const [OPENING, CLOSING] = [`<${ACTION_TAG}>`, `</${ACTION_TAG}>`]

export type ParsedAction =
  | { readonly error: string }
  | {
      readonly id: string
      readonly params: Readonly<Record<string, unknown>>
      readonly textBefore: string
    }

/** The first action block of a reply, if there is one. Whatever follows it is ignored. */
export function parseCapabilityAction(reply: string): ParsedAction | null {
  const start = reply.indexOf(OPENING)
  const end = reply.indexOf(CLOSING, start)
  if (start < 0 || end < 0) return null
  let block: { id?: unknown; params?: Record<string, unknown> | null }
  try {
    block = JSON.parse(reply.slice(start + OPENING.length, end).trim())
    if (block === null) throw new Error('it is null')
  } catch (error) {
    return { error: `${ACTION_TAG} block is not valid JSON: ${(error as Error).message}` }
  }
  if (!block.id) return { error: `${ACTION_TAG} block has no "id"` }
  return { id: String(block.id), params: block.params ?? {}, textBefore: reply.slice(0, start).trim() }
}

/** As above; a block that was begun and never closed, as when the reply ran into its length limit, is an error. */
export const findAction = (reply: string): ParsedAction | null =>
  parseCapabilityAction(reply) ??
  (reply.includes(OPENING)
    ? { error: `${ACTION_TAG} block is cut off before its closing tag: keep the whole reply shorter` }
    : null)

/** An action block that wasn't carried out means nothing to a reader. */
export const withoutActions = (text: string): string =>
  text.replace(/<capability_action(?![\w:.-])[\s\S]*?(?:<\/capability_action\s*>|$)/gi, '')
