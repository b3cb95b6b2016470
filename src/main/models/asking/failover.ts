import type { ConsentRequired, MCPTool, ProviderConfig } from '../../../contract/index.ts'
import { KEPT_FROM_MODEL, withoutMarks } from '../../../contract/workOf.ts'
import { ExplainedError, forUser, messageOf } from '../../frame/errors/index.ts'
import { push } from '../../frame/messages/index.ts'
import { getMainWindow } from '../../frame/window/index.ts'
import { isAnswerGarbled } from './adapters/failures.ts'
import { type ChatRequest, isTooLong, type ProviderAdapter, type ToolSelection } from './adapters/index.ts'
import type { Capability } from './capabilities.ts'
import { waitForConsent } from './consent.ts'
import {
  chooseProvider,
  keptFrom,
  type ProviderResolution,
  resolveProvider,
  type WorkOptions,
} from './resolver.ts'
import { vendorTool } from './vendorTool.ts'
import {
  choosingAnew,
  GoneMeanwhile,
  isFreeBefore,
  isProviderGone,
  mayAskAgain,
  patienceHere,
  requireThere,
  untilTaken,
} from './waiting.ts'

/** What a caller asks; the model comes with the provider. */
export interface ModelRequest extends Omit<ChatRequest, 'model'> {
  /** An answer without text counts as a failure. */
  readonly needsText?: boolean
}

export interface CallOptions extends WorkOptions {
  /** Ends the call at once: no other provider is tried, and nobody is asked. */
  readonly signal?: AbortSignal
  /** Whether the user is asked before a paid provider takes over from a local one. True when absent. */
  readonly checkMaterialChange?: boolean
  /** What is too long for a model fails at once: the caller shortens it, and no other provider takes over. */
  readonly canShorten?: boolean
  /** The user has agreed to the paid one. */
  readonly onConsent?: () => void
  /** The text so far belongs to an answer that broke off, and a new one begins. */
  readonly onNewAnswer?: () => void
  /** Whether the user's own model of a provider comes before the one that is best for this kind of work. */
  readonly prefersDefaultModel?: boolean
  /**
   * What to ask instead where a model can't hold the request, before another provider takes over; undefined where it
   * can't be shorter. With `isForThoughts`, the model could also do with less room for its thoughts.
   */
  readonly shorten?: (request: ModelRequest, isForThoughts?: boolean) => ModelRequest | undefined
  /** The system prompt, where not every provider may read the same. */
  readonly promptFor?: (provider: ProviderAdapter) => string
  /** Who is asked, and for which model; a second time when another provider takes over. */
  readonly onProvider?: (provider: ProviderAdapter, model: string) => void
  /** Why the provider is waited for, while somebody sits there; null when it goes on. Tasks tell it themselves. */
  readonly onWait?: (why: string | null) => void
  /** How long it waits for its provider. When absent, a task waits for an hour, and a person for half a minute. */
  readonly mostMinutes?: number
}

/**
 * Streams the answer of the first provider that may do this work. When that one fails, the next one answers from the start,
 * after whatever came before: this is text to be shown. For text that is parsed or kept, use `answerWithFailover`.
 */
export async function* callWithFailover(
  capability: Capability,
  request: ModelRequest,
  options: CallOptions,
): AsyncGenerator<string, void, undefined> {
  yield* withFailover(capability, options, (adapter, model) => chatWith(adapter, model, request, options))
}

/** Asks one provider, with less where its model can't hold the request. */
export async function* chatWith(
  adapter: ProviderAdapter,
  model: string,
  request: ModelRequest,
  options: Pick<
    CallOptions,
    'canShorten' | 'onNewAnswer' | 'promptFor' | 'shorten' | 'signal' | 'staysLocal'
  >,
  isShortened = false,
): AsyncGenerator<string, void, undefined> {
  const textForProvider = readableBy(adapter)
  const prompt = options.promptFor?.(adapter) ?? request.systemPrompt
  const systemPrompt = prompt && textForProvider(prompt)
  const messages = request.messages.map(message => ({
    ...message,
    content: textForProvider(message.content),
  }))
  const { signal } = options
  // A vendor is only asked here once the user has agreed to it.
  const staysLocal = options.staysLocal && adapter.type === 'local'
  let shorter: ModelRequest | undefined
  const findShorter = (isForThoughts?: boolean) => {
    shorter ??= options.shorten?.(request, isForThoughts)
    return shorter
  }
  const hasShorter = (isAgain = false, isForThoughts = false) => {
    if (isAgain && options.canShorten) return true
    return (isAgain || !isShortened) && findShorter(isForThoughts) !== undefined
  }
  const ask: Ask = (onNewAnswer = () => {}) =>
    adapter.chat({ ...request, messages, systemPrompt, model, staysLocal, hasShorter, onNewAnswer }, signal)
  const askOnce: Ask = request.needsText ? again => askAgainAfterSilence(adapter.name, ask, again) : ask
  let hasBegun = false
  try {
    for await (const text of askAgainIfGarbled(adapter, askOnce, options.onNewAnswer)) {
      hasBegun = true
      yield text
    }
  } catch (error) {
    const next = isTooLong(error) ? findShorter() : undefined
    if (!next) throw error
    if (hasBegun) options.onNewAnswer?.()
    yield* chatWith(adapter, model, next, options, true)
  }
}

/** Asks a model. It may find that all text so far was no answer. */
type Ask<T = string> = (onNewAnswer?: () => void) => AsyncGenerator<T, void, undefined>

/** How often a model is asked whose answers can't be read, or are calls of tools that it doesn't have. */
const MOST_GARBLED = 3

/** Asks again where the model's answer has gone wrong on the way, also after some words. */
async function* askAgainIfGarbled<T>(
  provider: ProviderAdapter,
  ask: Ask<T>,
  onNewAnswer?: () => void,
  left = MOST_GARBLED - 1,
): AsyncGenerator<T, void, undefined> {
  let hasBegun = false
  try {
    for await (const piece of ask(onNewAnswer)) {
      hasBegun = true
      yield piece
    }
  } catch (error) {
    if (left === 0 || !isAnswerGarbled(error, provider)) throw error
    if (hasBegun) onNewAnswer?.()
    yield* askAgainIfGarbled(provider, ask, onNewAnswer, left - 1)
  }
}

/** Asks a model once more if its answer has no text. A second one without text is a failure. */
async function* askAgainAfterSilence(
  name: string,
  ask: Ask,
  onNewAnswer?: () => void,
  isLast = false,
): AsyncGenerator<string, void, undefined> {
  let hasText = false
  const startAgain = () => {
    hasText = false
    onNewAnswer?.()
  }
  for await (const text of ask(startAgain)) {
    hasText ||= text.trim() !== ''
    if (hasText) yield text
  }
  if (hasText) return
  if (isLast) throw new ExplainedError(`${name} gave no text. Try again, or choose another model.`)
  yield* askAgainAfterSilence(name, ask, onNewAnswer, true)
}

/**
 * Text as a provider may read it. If it may not do an agent's work, it doesn't get to read that either, even where others
 * quote it.
 */
function readableBy({ id }: ProviderAdapter): (text: string) => string {
  const hidden = keptFrom(id)
  return text => withoutMarks(text, hidden, KEPT_FROM_MODEL)
}

/** The tool that a model takes for a task, and with what input; null when it takes none. Nothing is done with it yet. */
export async function chooseTool(
  tools: readonly MCPTool[],
  instruction: string,
  options: CallOptions,
): Promise<ToolSelection | null> {
  const forms = tools.map(vendorTool)
  const offered = forms.map(form => form.offered)
  const choices = withFailover('tool-choice', options, (adapter, model) =>
    askAgainIfGarbled(adapter, async function* () {
      yield await adapter.selectTool?.(offered, readableBy(adapter)(instruction), model, options.signal)
    }),
  )
  for await (const choice of choices) {
    const form = forms.find(each => each.offered.name === choice?.toolName)
    return choice && form ? form.chosen(choice.toolInput) : null
  }
  return null
}

type AskModel<T> = (adapter: ProviderAdapter, model: string) => AsyncGenerator<T, void, undefined>

function withFailover<T>(capability: Capability, options: CallOptions, askModel: AskModel<T>) {
  const last: Last = {}
  return choosingAnew(() => askWithFallback(capability, options, askModel, last))
}

/** Who was asked last. If the work begins anew, that one is gone. */
interface Last {
  asked?: ProviderConfig
}

async function* askWithFallback<T>(
  capability: Capability,
  options: CallOptions,
  askModel: AskModel<T>,
  last: Last,
): AsyncGenerator<T, void, undefined> {
  const { caller = 'unknown', signal, onNewAnswer, checkMaterialChange = true } = options
  const patience = patienceHere(checkMaterialChange || options.onWait !== undefined, options)
  // Nobody reads along where no person waits, so half an answer can give way to a new one.
  const drop = patience?.isFirst === false ? onNewAnswer : undefined
  /** Why the providers that were asked haven't answered. */
  const failures = new Map<ProviderResolution, unknown>()
  const ask = (provider: ProviderResolution, hasOther: () => boolean) => {
    const { config, adapter, model: best } = provider
    const model = (options.prefersDefaultModel && !options.model && config.defaultModel) || best
    last.asked = config
    requireThere(adapter, config.id, options)
    const wasRefused = failures.has(provider)
    const asking = { patience, providerId: config.id, work: options, signal, wasRefused, hasOther, drop }
    return untilTaken(adapter, asking, () => {
      options.onProvider?.(adapter, model)
      return askModel(adapter, model)
    })
  }
  signal?.throwIfAborted()
  const primary = chooseProvider(capability, options)
  if (last.asked && checkMaterialChange) await requireConsentToSwitch(last.asked, primary.config, options)
  if (last.asked) drop?.()
  let other: ProviderResolution | null | undefined
  // The user is asked before it leaves this computer.
  const staysLocal = options.staysLocal && !checkMaterialChange
  const findOther = () =>
    (other ??= resolveProvider(capability, { ...options, staysLocal, excludeIds: [primary.config.id] }))
  let failure: unknown
  /** Whether somebody has read the beginning of the last answer. */
  let isRead = false
  try {
    for await (const piece of ask(primary, () => findOther() !== null)) {
      isRead = !drop
      yield piece
    }
    return
  } catch (error) {
    signal?.throwIfAborted()
    if (error instanceof GoneMeanwhile || (options.canShorten && isTooLong(error))) throw error
    failure = error
  }
  const { vendor } = primary.config
  console.warn(`[failover] '${caller}' primary ${vendor} live-call failure:`, failure)

  const fallback = findOther()
  if (!fallback) {
    throw new ExplainedError(
      `[failover] '${caller}' no fallback ${capability} provider after ${vendor} failure`,
      options.providerId
        ? forUser(failure, vendor)
        : `${forUser(failure, vendor)} No other provider is ready to take over.`,
      { cause: failure },
    )
  }
  failures.set(primary, failure)
  const mayAnswer = (provider: ProviderResolution) =>
    patience !== null && mayAskAgain(provider.adapter, failures.get(provider), patience)
  let current = fallback
  /** The provider to go back to, if it was only busy. Whichever of the two is free first is asked next. */
  let alternative = !isRead && mayAnswer(primary) ? primary : undefined
  try {
    if (checkMaterialChange) await requireConsentToSwitch(primary.config, fallback.config, options)
  } catch (error) {
    signal?.throwIfAborted()
    if (!alternative) throw error
    current = alternative
    alternative = undefined
  }
  for (;;) {
    onNewAnswer?.()
    isRead = false
    try {
      const other = alternative?.adapter
      const isOtherFree = () => !!(other && patience && isFreeBefore(other, current.adapter, patience))
      for await (const piece of ask(current, isOtherFree)) {
        isRead = !drop
        yield piece
      }
      return
    } catch (error) {
      signal?.throwIfAborted()
      if (error instanceof GoneMeanwhile) throw error
      failures.set(current, error)
      if (!alternative || !mayAnswer(alternative)) {
        const sentences = [...failures].map(([{ config }, reason]) => forUser(reason, config.vendor))
        throw new ExplainedError(messageOf(error), sentences.join(' '), { cause: error })
      }
      ;[current, alternative] = [alternative, !isRead && mayAnswer(current) ? current : undefined]
    }
  }
}

interface AnswerOptions extends CallOptions {
  /** Receives the text while it streams, that of a broken-off answer included. */
  readonly onText?: (text: string) => void
}

/** Gives the one answer that was completed, without what a failed provider had begun to say. */
export async function answerWithFailover(
  capability: Capability,
  request: ModelRequest,
  { onText, onNewAnswer, ...options }: AnswerOptions,
): Promise<string> {
  let answer = ''
  const startAgain = () => {
    answer = ''
    onNewAnswer?.()
  }
  for await (const text of callWithFailover(capability, request, { ...options, onNewAnswer: startAgain })) {
    answer += text
    onText?.(text)
  }
  return answer
}

/** Work that ran on this computer is not moved to a service that costs money unless the user agrees. */
async function requireConsentToSwitch(
  from: ProviderConfig,
  to: ProviderConfig,
  { caller = 'unknown', signal, onConsent }: CallOptions,
): Promise<void> {
  const prefix = `[failover] '${caller}'`
  if (from.type !== 'local' || to.type !== 'cloud') {
    console.log(`${prefix} silent failover ${from.vendor}→${to.vendor} (paid→paid, comparable)`)
    return
  }
  console.log(
    `${prefix} material-change gate: ${from.vendor}(local) → ${to.vendor}(paid) — awaiting user consent`,
  )
  const approval = waitForConsent(signal)
  push(getMainWindow(), 'provider:consentRequired', {
    from: partyOfQuestion(from),
    to: partyOfQuestion(to),
    reason: 'local-to-paid',
    caller,
  })
  if (!(await approval)) {
    const [lacks, advice] = isProviderGone(from.id)
      ? ['was removed or switched off', 'Choose another provider in Settings → Providers']
      : ['stopped answering', `Check that ${from.name} is running`]
    throw new ExplainedError(
      `${prefix} user declined ${from.vendor}→${to.vendor} paid failover`,
      `${from.name} ${lacks}, and you did not agree to use ${to.name}, which costs money. ${advice}, then try again.`,
    )
  }
  onConsent?.()
  console.log(`${prefix} user approved paid failover to ${to.vendor}`)
}

const partyOfQuestion = ({ id, name, vendor, type }: ProviderConfig): ConsentRequired['from'] => ({
  id,
  name,
  vendor,
  type,
})
