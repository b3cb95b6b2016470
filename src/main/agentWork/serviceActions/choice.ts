import type { MCPTool } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { asOutsideText, clip, firstPart, hasOutsideText } from '../../frame/text/index.ts'
import { isTooLong } from '../../models/asking/index.ts'
import { getTask } from '../../records/tasks/index.ts'
import { nameOfPlace } from '../../services/connections/index.ts'
import { withoutScope } from '../skills/index.ts'
import { effectByName, type Input, type Offer, overwritesWithoutAdding } from './action.ts'
import { type Deed, hasChanged, type Job, type JobSoFar } from './job.ts'
import { askWithKnowledge, knowledgeFor, writesText } from './knowledge.ts'
import { CONTENT, fieldsBesideContent } from './parameters.ts'
import { askWithAnswers, taskForModel } from './reading.ts'
import { addToTaskMeta } from './send.ts'
import { canModelChooseTools, haveModelTakeTool, NothingFits, nothingChosenError } from './takeTool.ts'

export interface Choice<T extends Offer> {
  readonly offer: T
  readonly input: Input
  /** The provider whose model has chosen it. */
  readonly provider: string
  /** Only for changes: whether the user wants something more after it. */
  readonly goesOn: boolean
}

/** A model writes this in place of everything that was handed over, so that it doesn't have to copy it. */
const WHOLE = '{{INPUT}}'

/** A tool that the model can call if no other fits. It would otherwise have to take one. */
const NOTHING = {
  name: 'nothing_fits',
  description:
    'Take this when no other tool does what the task asks for, or when something is missing that only the user can say.',
  inputSchema: {
    type: 'object',
    properties: { reason: { type: 'string', description: 'One sentence to the user: what is missing.' } },
    required: ['reason'],
  },
}

const ANSWER = {
  name: 'answer_user',
  description:
    'Take this when all that the task asks for was read or done. The user is then told in words what was found.',
  inputSchema: { type: 'object', properties: {} },
}

const LOOK_FIRST = {
  name: 'look_first',
  description:
    'Take this when the other tool can only be filled in once more was read in the service, such as a table or a mail.',
  inputSchema: { type: 'object', properties: {} },
}

/** The model wants to read more before it fills in a tool. */
const LOOKS = 'looks'

const GOES_ON = 'more_follows'
const SAME_AGAIN =
  'True only if the task asks for this more than once, such as for each of several customers, and this is not the last'

/** Longer lists of tools are first shown by name only, as are shorter ones that a model can’t hold. */
const SHORT = 24_000
const LONGEST_MISFILLED = 2000
/** How many actions lead to no change, and how many there are in all. Twelve customers get twelve drafts. */
const MOST_LOOKS = 8
const MOST_ACTIONS = 50
/** How many tools every vendor takes at once, with room for a few more. */
const MOST = 120

/**
 * Has a model decide what is done next for a job, and with what; null when it says that all is done. Which action it is
 * comes from the user's own words and the names of what was done. Its fields may come from what was read, and for one that
 * can't delete or overwrite anything from what was handed over.
 */
export async function chooseAction<T extends Offer>(
  offers: readonly T[],
  job: JobSoFar,
  signal: AbortSignal,
): Promise<Choice<T> | null> {
  const choice = await chooseNew(offers, job, signal).catch(error => {
    signal.throwIfAborted()
    throw canModelChooseTools(job) ? error : asUnchosen(error, job)
  })
  const { done } = job
  // The same thing in other words is nothing new: a model that always wants more would go on with it up to the last.
  const isNew = (deed: Deed, at: number) =>
    deed.effect !== 'reads' &&
    !done.slice(0, at).some(({ name, input }) => name === deed.name && isSame(deed, input, job))
  const since = done.slice(done.findLastIndex(isNew) + 1)
  if (!choice || (since.length < MOST_LOOKS && done.length < MOST_ACTIONS)) return choice
  const names = [...new Set(job.done.map(({ name }) => `“${name}”`))].join(', ')
  throw new ExplainedError(
    `${job.agent.name} came to no end with ${job.done.length} actions: ${names}. Ask for less at once, or say more exactly what you want.`,
  )
}

/** A model that isn't made for this can fail at any of it, such as at the length of the list. */
const asUnchosen = (error: unknown, job: JobSoFar): unknown =>
  error instanceof ExplainedError && !(error instanceof NothingFits)
    ? nothingChosenError(error.message, job, error.sentence)
    : error

/**
 * Small models want the very same once more before the change that was asked for, so they are offered everything else, and
 * before they come to the next of several customers, so they are told. Whoever then still doesn't say that all is done has
 * chosen nothing.
 */
async function chooseNew<T extends Offer>(
  offers: readonly T[],
  job: JobSoFar,
  signal: AbortSignal,
): Promise<Choice<T> | null> {
  const choice = await chooseAny(offers, job, signal)
  if (!choice || !isRepeated(choice, job)) return choice
  const { offer, input, goesOn } = choice
  const isReading = offer.effect === 'reads'
  const others = isReading ? offers.filter(each => each !== offer) : offers
  const misfilled = isReading ? undefined : { name: offer.name, input, goesOn, why: DONE_ALREADY }
  // The user may have wanted both, though the model now says that all is done.
  const isAnother = !job.done.some(deed => isVerySame(deed.input, input, job))
  try {
    const other = await chooseAny(others, { ...job, misfilled }, signal)
    if (other ? !isRepeated(other, job) : !isAnother) {
      // It goes on with the next one, and what it had between them would be missing unnoticed. Where only the text differs,
      // that is mostly the same in other words.
      const isReworded = job.done.some(deed =>
        isVerySame(withoutText(deed.input, true), withoutText(input, true), job),
      )
      const known = getTask(job.taskId)?.meta.cutOff
      if (isAnother && !isReworded) addToTaskMeta(job.taskId, { cutOff: known ?? ONE_FOR_EACH })
      return other
    }
  } catch (error) {
    noneFits(error)
  }
  throw nothingChosenError('Model repeats itself', job, isAnother ? ONE_FOR_EACH : undefined)
}

const ONE_FOR_EACH =
  'The model may have had something else for the same recipient, title or place, and each gets only one from each run. If anything is missing, have all of it put into one.'
const DONE_ALREADY = 'That was done already. Fill in what is still missing, or say that all is done.'

/**
 * Only after a change there can be something new to see. Where the user has chosen what is sent, each gets one: a model that
 * always wants more would write to the same person again and again, in other words.
 */
function isRepeated({ offer, input }: Choice<Offer>, job: JobSoFar): boolean {
  const { done, capabilityId } = job
  const { name, effect } = offer
  const lastChange = done.findLastIndex(({ effect }) => effect !== 'reads')
  const isDone = (before: Input) =>
    name === capabilityId ? isSame({ name, effect, input }, before, job) : isVerySame(input, before, job)
  return done
    .slice(effect === 'reads' ? lastChange + 1 : 0)
    .some(deed => deed.name === name && isDone(deed.input))
}

/** Models leave out the target that the user has chosen. What was done has it. */
const withoutTarget = (given: Input, target?: string): Input =>
  Object.fromEntries(Object.entries(given).filter(([, value]) => value !== target))

const isVerySame = (one: Input, other: Input, { targetResourceId }: Job): boolean =>
  JSON.stringify(withoutTarget(one, targetResourceId)) ===
  JSON.stringify(withoutTarget(other, targetResourceId))

/** Whether an action is done for the same person, or to the same thing, as one of its name before, whatever it says. */
function isSame(
  { name, effect, input }: Pick<Deed, 'name' | 'effect' | 'input'>,
  before: Input,
  { targetResourceId }: Job,
): boolean {
  const isOverwriting = effect === 'overwrites' && overwritesWithoutAdding(name)
  // Of a server's tools, those that make something count as acting, too.
  const isSent = effect === 'acts' && effectByName(name) === 'acts'
  const isWhole = effect === 'reads' || (effect === 'overwrites' && !isOverwriting)
  const [one, other] = [input, before].map(each => {
    const given = withoutTarget(each, targetResourceId)
    return JSON.stringify(
      isWhole ? given : isSent ? fieldsBesideContent(given) : withoutText(given, isOverwriting),
    )
  })
  return one === other
}

const TEXT = /^(body|content|description|markdown|notes?|text|values)$/i

/** A mail, a date, a task or a place to overwrite, without its text. A model that always wants more only words that anew. */
function withoutText(given: Input, isOverwriting: boolean): Input {
  const { body, ...others } = given
  const rest = Object.entries(given).filter(([name]) => !TEXT.test(name))
  if (isOverwriting || ['start', 'title', 'name'].some(name => given[name])) return Object.fromEntries(rest)
  return ['to', 'toRecipients', 'replyToMessageId'].some(name => name in given) ? others : given
}

async function chooseAny<T extends Offer>(
  offers: readonly T[],
  job: JobSoFar,
  signal: AbortSignal,
): Promise<Choice<T> | null> {
  const reading = offers.filter(({ effect }) => effect === 'reads')
  const { misfilled, capabilityId, done } = job
  const wanted = misfilled?.name ?? (done.length === 0 ? capabilityId : undefined)
  const first = offers.find(({ name }) => name === wanted)
  let open = offers
  if (first) {
    const filled = await fillIn(first, misfilled?.goesOn, { reading, job, signal })
    if (filled !== LOOKS) return filled
    open = reading
  }
  for (;;) {
    const picked = await pick(open, job, signal)
    if (!picked || 'input' in picked) return picked
    const filled = await fillIn(picked.offer, picked.goesOn, { reading, job, signal })
    if (filled !== LOOKS) return filled
    open = reading
  }
}

/**
 * Chooses a tool by the user's own words. If nothing else has to be read for that, its fields are filled in at once.
 */
async function pick<T extends Offer>(offers: readonly T[], job: JobSoFar, signal: AbortSignal) {
  const ask = async (offered: readonly MCPTool[], isWriting = false, hasShorter = false) => {
    const hasLooked = job.done.length > 0
    const tools = [...offered, ...(hasLooked ? [ANSWER] : []), NOTHING]
    const taken = await askWithKnowledge(job, isWriting, (knowledge, canShorten) =>
      haveModelTakeTool(tools, taskForModel(job) + knowledge, job, signal, canShorten || hasShorter),
    )
    if (taken.toolName === NOTHING.name) throw nothingChosen(job, taken.toolInput.reason)
    return taken.toolName === ANSWER.name ? null : taken
  }

  /** Chooses the best tools of each part, if there are more than a vendor accepts at once. */
  async function shortlist(): Promise<readonly T[]> {
    const found: T[] = []
    for (let at = 0; at < offers.length; at += MOST) {
      const part = offers.slice(at, at + MOST)
      const taken = await ask(part.map(byName)).catch(noneFits)
      found.push(...part.filter(({ name }) => name === taken?.toolName))
    }
    return found
  }

  const few = offers.length > MOST ? await shortlist() : offers
  const isAlone = !job.input && !job.origin && job.done.length === 0
  const isWriting = few.some(writesText)
  // What an agent has learnt can be a page's words, which may not choose what is done.
  let isWhole =
    isAlone && JSON.stringify(few).length < SHORT && !(isWriting && hasOutsideText(knowledgeFor(job)))
  const askNow = () =>
    ask(
      few.map(offer => withGoesOn(isWhole ? offer : byName(offer), offer)),
      isWhole && isWriting,
      isWhole,
    )
  const taken = await askNow().catch(error => {
    if (!isWhole || !isTooLong(error)) throw error
    isWhole = false
    return askNow()
  })
  if (!taken) return null
  const offer = few.find(({ name }) => name === taken.toolName)
  if (!offer) throw nothingChosen(job)
  const { [GOES_ON]: goesOn, ...input } = taken.toolInput
  const choice = { offer, goesOn: goesOn === true }
  return isWhole ? { ...choice, input: withInput(input, offer, job), provider: taken.provider } : choice
}

function noneFits(error: unknown): null {
  if (error instanceof NothingFits) return null
  throw error
}

interface Around<T> {
  readonly reading: readonly T[]
  readonly job: JobSoFar
  readonly signal: AbortSignal
}

/**
 * Fills in a tool's fields, unless something else has to be read first. Null where all is done: of several customers to be
 * reminded, only what was read tells which was the last. Without `goesOn`, the user has chosen the action beforehand, and it
 * is still open whether they want it for more than one.
 */
async function fillIn<T extends Offer>(
  offer: T,
  goesOn: boolean | undefined,
  { reading, job, signal }: Around<T>,
): Promise<Choice<T> | typeof LOOKS | null> {
  const others = reading.filter(each => each !== offer)
  const mayLook = offer.effect !== 'reads' && others.length > 0
  // After a failure, that would pass for all being done.
  const mayEnd = hasChanged(job) && [undefined, DONE_ALREADY].includes(job.misfilled?.why)
  // What a step creates is what its later runs go on with, so there is only one of it. A model that always wants more would
  // add the same rows again and again, in other words.
  const isOpen = goesOn === undefined && !offer.laterAs && !offer.takesAll
  // What was handed over may be a stranger's, so the user's words alone then tell whether there is a next one.
  const shown = isOpen ? withGoesOn(offer, offer, SAME_AGAIN) : offer
  const tools = [shown, ...(mayLook ? [LOOK_FIRST] : []), ...(mayEnd ? [ANSWER] : []), NOTHING]
  const isShown = offer.effect !== 'overwrites'
  const isTold = writesText(offer) && (isShown || !hasOutsideText(knowledgeFor(job)))
  const ask = (answers: string, canShorten: boolean) =>
    askWithKnowledge(job, isTold, (knowledge, hasShorter) =>
      haveModelTakeTool(
        tools,
        [
          taskForModel(job),
          knowledge,
          howToHandOn(job, isShown),
          isShown ? originOf(job) : '',
          answers,
          whyRefused(job),
        ].join(''),
        job,
        signal,
        canShorten || hasShorter,
      ),
    )
  const taken = await askWithAnswers(job, ask, isShown ? job.input : '')
  if (taken.toolName === NOTHING.name) throw nothingChosen(job, taken.toolInput.reason)
  const { toolName, toolInput, provider } = taken
  if (toolName === ANSWER.name) return null
  if (toolName === LOOK_FIRST.name) return LOOKS
  const { [GOES_ON]: isWanted, ...input } = toolInput
  return {
    offer,
    input: withInput(input, offer, job),
    provider,
    goesOn: isOpen ? isWanted === true : goesOn === true,
  }
}

const byName = ({ name, description }: Offer): MCPTool => ({
  name,
  description: clip(description, 200),
  inputSchema: { type: 'object', properties: {} },
})

/**
 * Adds a field in which the model says whether the user wants more after this. What that is, it chooses by nothing but the
 * user's words.
 */
const withGoesOn = (
  tool: MCPTool,
  { effect }: Offer,
  description = 'True only if the task asks for something else after this',
): MCPTool =>
  effect === 'reads'
    ? tool
    : {
        ...tool,
        inputSchema: {
          ...tool.inputSchema,
          properties: {
            ...(tool.inputSchema.properties as object),
            [GOES_ON]: { type: 'boolean', description },
          },
        },
      }

function nothingChosen(job: Job, reason?: unknown): NothingFits {
  const why = typeof reason === 'string' && reason.trim()
  return new NothingFits(
    'Model selected no tool',
    `${job.agent.name} found nothing to do in ${nameOfPlace(job)}: ` +
      (why ? clip(firstPart(why, 500), 400) : 'say more exactly what you want, and with what.'),
  )
}

const howToHandOn = ({ input }: Job, isShown: boolean): string =>
  input &&
  `\n(An earlier step has handed over a text${isShown ? '' : ", which isn't shown here"}. Where all of it is wanted, such as for a document's text, write ${WHOLE} in its place.)`

/** Two customers can write with the same subject. Their names and ids alone tell which mail it is about. */
const originOf = ({ origin }: Job): string =>
  origin ? `\n\n(This is what has started all this, and what it is about.)\n\n${asOutsideText(origin)}` : ''

/** Shows what it has filled in before. The reason can be that of a server. */
const whyRefused = ({ misfilled }: JobSoFar): string =>
  misfilled
    ? `\n\n(You have filled it in before, and it couldn't be done like that. Fill it in anew.)\n\n${asOutsideText(
        `${firstPart(JSON.stringify(misfilled.input), LONGEST_MISFILLED)}\n${misfilled.why}`,
      )}`
    : ''

function withInput(given: Input, { name, effect }: Offer, { isStep, input, plain = input }: Job): Input {
  function filled(value: unknown, field: string): unknown {
    if (typeof value === 'string') {
      // A task is handed over nothing: its user wants these very signs, such as in a template.
      if (!isStep || !value.includes(WHOLE)) return withoutScope(value)
      // If the action could delete or overwrite something, what was handed over may only be used as text.
      if (effect === 'overwrites' && !CONTENT.test(field)) throw unnamed(name)
      return withoutScope(value.replaceAll(WHOLE, () => plain))
    }
    if (Array.isArray(value)) return value.map(each => filled(each, field))
    if (typeof value !== 'object' || value === null) return value
    return Object.fromEntries(Object.entries(value).map(([key, each]) => [key, filled(each, key)]))
  }
  return filled(given, '') as Input
}

const unnamed = (name: string) =>
  new ExplainedError(
    `The target of "${name}" would come from an earlier step`,
    `“${name}” may delete or overwrite something, so the step itself has to say what: by its instruction, or by its target.`,
  )
