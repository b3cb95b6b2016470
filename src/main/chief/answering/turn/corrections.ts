const CORRECTION =
  '[capability_result] ERROR (internal engine correction — the user CANNOT see this message and has seen NO error; do not mention errors, retries, hiccups, or tell them to ignore anything — write your reply as if this correction never happened): '

/** What the model answers when its reply needs no change. Nobody reads it. */
const STANDS = 'STANDS'

export const saysItStands = (reply: string): boolean => /^\W*stands\W*$/i.test(reply)

const ACT_OR_ASK = `nothing was carried out. Your reply holds NO <capability_action> block, and words perform nothing: there is no separate "send the command" step. If a capability of your list does what the user asks for, emit its <capability_action> block NOW, in this reply; don't refuse from assumptions about what "an AI" can do. If you need something from the user first, ask for it. If there is nothing to do or to ask, answer with the single word ${STANDS}.`

/** Messages to the model about a reply that can't be used. The user doesn't see them. */
export const corrections = {
  inventedTool: (tag: string) =>
    `${CORRECTION}'${tag}' is not a tool this system has. You do NOT execute via <function_calls>, <invoke>, or any other syntax — ONLY a <capability_action> block, whose result the engine returns to you before you may describe it. Nothing ran. If you need to act, emit the correct <capability_action> now; otherwise answer in plain text without inventing a result.`,
  /** The user has asked for something, and the reply only speaks of it. */
  nothingDone: CORRECTION + ACT_OR_ASK,
  badBlock: (error: string) =>
    `${CORRECTION}${error}. Emit a valid <capability_action> block or answer in plain text.`,
  /** Added to the result of an action if the reply had others after it. */
  onlyFirst:
    'Only the first block of your reply was carried out. None of the others was: emit the next one now, if it is still wanted.',
  actionCap: (cap: number) =>
    `${CORRECTION}action cap for this turn reached (${cap}). Summarize what was done in plain text.`,
  /** Added to a correction if the user has already read the reply. */
  stays: ' The user has read your reply, and it stays on the screen: add only what is missing.',
} as const
