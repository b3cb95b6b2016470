/*
 * Holds the texts that steer the model after an unusable reply. Corrections share one opening,
 * which marks them as the engine's words and keeps the model from mentioning them to the user, and
 * then add what went wrong and what to do next. Two entries lack that opening because they are put
 * below another message.
 */
import type { Fault } from '../screening/index.ts'

/**
 * The text ends in a colon and a blank, so whatever follows reads on from it. The marker in front
 * is one that asData breaks up in outside text, which keeps such text from passing for a message
 * like this.
 */
const CORRECTION =
  '[capability_result] ERROR (internal engine correction — the user CANNOT see this message and has seen NO error; do not mention errors, retries, hiccups, or tell them to ignore anything — write your reply as if this correction never happened): '

const ACT_OR_DECLINE =
  'nothing happened. You described an action but emitted NO <capability_action> block, so the engine dispatched nothing and the user sees no card — announcing an action does not perform it, and there is no separate "send the command" step. If you intend to act, emit the <capability_action> block NOW, in this reply. If you do not intend to act (missing information, or it needs a decision from the user), say so plainly and ask your question — do not claim a task was created.'

/**
 * Begins with a blank because it is attached straight to the sentence before it.
 */
const ABOUT_EARLIER = ' If you spoke of something that was done in an earlier turn, just say when that was.'

const COMPUTER_USE =
  "operates the user's real computer through computer_use_task: it can open and drive a browser, search, scroll, READ what is on the page, and report the content back, exactly as it can type into a document"

/**
 * Needs at least one id, or the sentence would name nothing. Computer use takes precedence: if it
 * is among several ids, only its description is given. Otherwise two ids "a" and "b" give "can do
 * this through a and b".
 */
function capabilityCheck(ids: readonly string[]): string {
  const does = ids.includes('computer_use_task') ? COMPUTER_USE : `can do this through ${ids.join(' and ')}`
  return `that refusal is wrong. You are not a chat model in a sandbox — this system ${does}. Do not answer from assumptions about what "an AI" can do; answer from the capability list you were given. If the user's request is covered there, emit the <capability_action> block NOW. If something REAL blocks it (the computer-use toggle is off, the app is not running, it needs the user's own hands), say precisely which one — do not give a generic "I am unable to" reply.`
}

/**
 * Asks for the opposite of the other texts: no block at all, since with control off a further
 * attempt couldn't run either.
 */
const CONTROL_OFF =
  'nothing happened. The user has turned in-app control off (Settings → Governance), so no action of yours can run in this session. Emit no block and announce no action. Answer in plain text; where something has to be done, say that in-app control is off and where in the interface the user can do it.'

/** What the model is told, unseen by the user, when its reply was none that could be used. */
export const corrections = {
  // Names a single tag, even if the reply had several, and leaves the model both ways out: a
  // proper block or plain text.
  inventedTool: (tag: string) =>
    `${CORRECTION}'${tag}' is not a tool this system has. You do NOT execute via <function_calls>, <invoke>, or any other syntax — ONLY a <capability_action> block, whose result the engine returns to you before you may describe it. Nothing ran. If you need to act, emit the correct <capability_action> now; otherwise answer in plain text without inventing a result.`,
  fault(fault: Fault): string {
    // The denial comes first because only it carries ids. Every other type gets the demand to act
    // or decline, and a claim also gets the hint about earlier turns, since the model may have
    // meant something really done before.
    if (fault.type === 'denial') return CORRECTION + capabilityCheck(fault.ids)
    return CORRECTION + ACT_OR_DECLINE + (fault.type === 'claim' ? ABOUT_EARLIER : '')
  },
  /** In place of the others while the chief can't act at all. */
  controlOff: CORRECTION + CONTROL_OFF,
  // The error is set between the opening and a full stop, so it should come without one, as in:
  // capability_action block has no "id".
  badBlock: (error: string) =>
    `${CORRECTION}${error}. Emit a valid <capability_action> block or answer in plain text.`,
  /** Below the result of an action that stood before others. */
  onlyFirst:
    'Only the first block of your reply was carried out. None of the others was: emit the next one now, if it is still wanted.',
  // The number is only quoted to the model here; counting and stopping are up to the caller.
  actionCap: (cap: number) =>
    `${CORRECTION}action cap for this turn reached (${cap}). Summarize what was done in plain text.`,
  /** Below any of them when the reply stands. */
  stays: ' The user has read your reply, and it stays on the screen: add only what is missing.',
} as const
