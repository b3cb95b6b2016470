import { ExplainedError, messageOf } from '../../../frame/errors/index.ts'
import { discountChange } from '../../../frame/http/index.ts'
import { clipLine } from '../../../frame/text/index.ts'
import {
  type Capability,
  executeCapability,
  GOOGLE_DEFAULTS,
  inputFor,
  listCapabilities,
  nameOfService,
  readList,
  requestWith,
  sizeFieldOf,
} from '../../../services/connections/index.ts'
import { effectByName, type Input, isRecord } from '../action.ts'
import { applyListChanges, hasListChanges, includesRecord } from '../listChanges.ts'
import { CONTENT, flattenFields } from '../parameters.ts'
import { goesByName, withFileIds } from './byName.ts'
import { addressReader, type Looked, lookUpNames, nameForUnnamed } from './called.ts'
import { type Found, hintFor, labelOfFound, withFoundId } from './found.ts'
import { HOW_MANY, howManyToRead, type Operation, type Service, textOfField, Unclear } from './operation.ts'
import { fitToShape, isBlank } from './shaped.ts'
import {
  isSameTime,
  refuseLaterSeriesStart,
  timesInDays,
  withAllDaySign,
  withCalendarTimes,
  withLocalDays,
  withLocalTimes,
} from './times.ts'

/**
 * What only the user can choose, since no question could show what it does: Google makes an event of a sentence, on a day of its
 * own, and overwrites cells without telling what stood there, with texts that may be formulas.
 */
const UNSEEN =
  /^(events\.quickAdd|spreadsheets\.(values\.batch(Update|Clear)(ByDataFilter)?|batchUpdate\/(findReplace|pasteData)))$/

/** What a service offers by its published description, and what the user has chosen of it. */
export async function readDescribedService(platformId: string, capabilityId?: string): Promise<Service> {
  const capabilities = await listCapabilities(platformId)
  return {
    operations: capabilities
      .filter(({ id }) => !UNSEEN.test(id) || id === capabilityId)
      .map(capability => ({
        ...operationOf(capability, capabilities),
        ...readingOn(capability, capabilities),
      })),
    byWords({ request, capabilityId = GOOGLE_DEFAULTS[platformId], targetResourceId }) {
      const capability = capabilities.find(({ id }) => id === capabilityId)
      return capability && { name: capability.id, input: inputFor(capability, request, targetResourceId) }
    },
  }
}

function operationOf(capability: Capability, all: readonly Capability[]): Operation {
  const { id, path, pathParams, description, safety, httpMethod, bodySchema } = capability
  const inputSchema = schemaOf(capability)
  // What models make up would be shown, but never sent; and a file of Google's would be looked for with any service's token.
  const known = (input: Input): Input =>
    Object.fromEntries(Object.entries(input).filter(([name]) => name in inputSchema.properties))
  return {
    name: id,
    description,
    effect: safety === 'read_only' ? 'reads' : effectByName(id),
    inputSchema,
    targetField: pathParams.at(-1)?.name,
    replacesLists: true,
    async prepare(token, input) {
      const given = await withCalendarId(await withFileIds(token, known(input)), all, token)
      const { items } = given
      // Google tells no busy time of a calendar that it doesn’t know, as if that were free.
      const isAskedFor = id === FREE_TIME && Array.isArray(items)
      const named = isAskedFor
        ? { items: await Promise.all(items.map(item => withCalendarId(item, all, token, 'id'))) }
        : {}
      const found = await withFoundId(capability, all, { ...given, ...named }, token)
      const { properties = {} } = bodySchema ?? {}
      const isMicrosoft = capability.platformId === 'microsoft_365'
      // Of cells, only the place of the first is called `start`.
      const isTimed = Boolean(properties.start && properties.end)
      const wanted = fitToShape(found, { type: 'object', properties }) as Input
      const chosen = inputFor(capability, '', undefined, wanted)
      const { present, called, target, entered }: Partial<Looked> =
        safety === 'read_only' ? {} : await lookUpNames(capability, all, chosen, token)
      const isChange = httpMethod === 'PATCH'
      const settled =
        isMicrosoft || isTimed || isChange
          ? withoutBlanks(
              chosen,
              Object.keys(found).filter(name => name in { ...properties, ...MOVES }),
              present,
            )
          : chosen
      if (bodySchema && httpMethod !== 'DELETE') requireWhole(input, known(input), capability, present)
      const timed = isTimed
        ? withCalendarTimes(withAllDaySign(settled, present), present, isMicrosoft)
        : settled
      const { conferenceData, ...others } = timed
      const link = linkElsewhere(conferenceData)
      const isWritten = link !== undefined && JSON.stringify(others).includes(link)
      // The guests have the link of a call that is there, and models pass it along.
      const whatChanges = conferenceData && (isWritten || present?.conferenceData) ? others : timed
      const isAboutCall = Object.keys(others).every(
        name => !(name in properties) || stands(name, others[name], present),
      )
      if (whatChanges === timed || isAboutCall) requireOwnCall(conferenceData, present)
      const settledNow = isChange ? withoutStanding(whatChanges, capability, present) : whatChanges
      refuseLaterSeriesStart(timed, present)
      // Google tells guests of nothing unless it is asked to.
      const hasGuests = 'attendees' in { ...present, ...settledNow }
      const canTell = capability.queryParams.some(({ name }) => name === 'sendUpdates')
      const whole =
        hasGuests && canTell ? { ...settledNow, sendUpdates: timed.sendUpdates ?? 'all' } : settledNow
      // Fails where something is missing: nobody should agree to what can't be done. That guests are told changes nothing.
      const { sendUpdates, ...wantedNow } = timed
      requestWith(capability, wantedNow)
      return {
        input: whole,
        target: (present && labelOfFound(present, whole)) ?? target,
        present: { ...present, ...(await foldersLeft(whole, addressReader(all, token))) },
        called,
        entered,
      }
    },
    async run(token, input, isFromOutside) {
      const present = hasListChanges(input) ? await addressReader(all, token)(path, input) : undefined
      if (hasListChanges(input) && !present) {
        throw new ExplainedError(
          'The list that was to be changed can’t be read any more. Nothing was changed.',
        )
      }
      const whole = {
        ...applyListChanges(input, present as Input),
        ...(await leftBy(input, addressReader(all, token))),
        // Somebody else's text must never run as a formula.
        ...(isFromOutside && input.valueInputOption ? { valueInputOption: 'RAW' } : {}),
      }
      const answer = await executeCapability(capability, inputFor(capability, '', undefined, whole), token)
      requireEffect(answer)
      return answer
    },
  }
}

const NAMES = ['summary', 'subject', 'name']

/** What an event, a mail or a file always has. Where these are blank, a model has filled in all that it was offered. */
const ALWAYS = ['start', 'end', 'body', ...NAMES]

/** What changes a file without being one of its fields. */
const MOVES = { addParents: true }

/**
 * Without what says nothing. Small models send the empty form of whatever they are offered: a meeting that is moved would lose
 * its room or its guests, and Microsoft refuses the rest. Beside a change, a text that is emptied counts where it is the only
 * blank, such as another hour and no room. Where nothing changes, blanks are all that can be wanted, unless there are some that
 * nobody can want. `given` has the names of all fields that the model has written, also those that are left out already.
 */
function withoutBlanks(input: Input, given: readonly string[], present?: Found): Input {
  if (given.length === 1) return input
  const there = (present ?? {}) as Input
  const blank = given.filter(name => !(name in input) || isBlank(input[name]))
  const isSaid = (name: string) => input[name] !== null
  // Who names its day beside a single blank only says which event is meant. It keeps its hour.
  const isNaming = blank.filter(isSaid).length === 1
  const standing = given.filter(
    name =>
      !blank.includes(name) &&
      (stands(name, input[name], present) || (isNaming && isOwnDay(name, input[name], present))),
  )
  const isChange = blank.length + standing.length < given.length
  // Whoever has read an event passes more of it along than its name.
  const isNamed = standing.some(name => NAMES.includes(name)) && standing.every(name => ALWAYS.includes(name))
  // Who wants no room any more doesn't want the guests to go as well.
  const isList = (name: string) => [input, there].some(each => Array.isArray(each[name]))
  const emptied = blank.filter(
    name => !ALWAYS.includes(name) && !isList(name) && !isBlank(there[name] ?? null),
  )
  // Beside a text that is emptied, null is what a model writes for all that it leaves out.
  const alone = emptied.some(isSaid) ? blank.filter(isSaid) : blank
  const isHabit = isChange ? blank.length > 1 || isNamed : alone.some(name => ALWAYS.includes(name))
  const wanted = isHabit ? [] : isChange ? emptied : alone.filter(name => alone.length === 1 || !isList(name))
  // What stands there already would pass for the change that was wanted.
  const isUnclear = isHabit && !isChange
  return Object.fromEntries(
    Object.entries(input).filter(
      ([name, value]) => wanted.includes(name) || !(isBlank(value) || (isUnclear && given.includes(name))),
    ),
  )
}

/**
 * Whether something has this value already. Models pass along much of what they have read, and small ones say “false” to whatever
 * they are offered.
 */
function stands(name: string, given: unknown, present: Found = {}): boolean {
  const asGiven = (present as Input)[name]
  // Whole days don't get an hour by a “false”, either.
  if (given === false && (!asGiven || name === 'isAllDay')) return true
  if (JSON.stringify(given) === JSON.stringify(asGiven)) return true
  const there = (withLocalTimes(present) as Input)[name]
  if (name === 'start' || name === 'end') return isSameTime(given, timesInDays(present)[name])
  const isShorter = Array.isArray(given) && given.length !== [there].flat().length
  return !isShorter && (isRecord(given) ? includesRecord(there, given) : given === there)
}

/** Whether a model gives nothing but the day for a time that is on it. */
function isOwnDay(name: string, given: unknown, present: Found = {}): boolean {
  const { dateTime = given, date = dateTime } = Object(given)
  const there = Object((withLocalTimes(present) as Input)[name])
  return `${there.dateTime}`.startsWith(`${date}T`)
}

/**
 * Without what stands there just so. Some models give back the whole event that they have read: the question would be full of
 * it, a colleague's change since then undone, and Google refuses some of it. Times belong together, and lists are looked at later.
 */
function withoutStanding(input: Input, { pathParams, bodySchema }: Capability, present: object = {}): Input {
  const standing = withLocalTimes(present) as Input
  // The name of a room in Google Meet is one of its fields, and its address.
  const canChange = (name: string) =>
    name in (bodySchema?.properties ?? {}) && !pathParams.some(param => param.name === name)
  const isSame = ([name, given]: readonly [string, unknown]) =>
    canChange(name) &&
    !['start', 'end', 'isAllDay'].includes(name) &&
    !Array.isArray(given) &&
    (JSON.stringify(given) === JSON.stringify(standing[name]) ||
      (isBlank(given) && isBlank(standing[name] ?? null)))
  const fields = Object.entries(input)
  const left = fields.filter(field => !isSame(field))
  if (left.some(([name]) => canChange(name) || name in MOVES)) return Object.fromEntries(left)
  // What is there already can be all that is wanted. It is sent as it is there, and not as it was told.
  const there = present as Input
  return Object.fromEntries(
    fields.map(([name, given]) => [name, isSame([name, given]) ? (there[name] ?? given) : given]),
  )
}

/** The link to a call that isn't Google's. Its own also have a page with telephone numbers. */
const linkElsewhere = (conferenceData: unknown): string | undefined =>
  /https:\/\/(?!meet\.google\.com|tel\.meet)[^"\\]+/.exec(
    JSON.stringify(Object(conferenceData).entryPoints ?? []),
  )?.[0]

/**
 * Fails where guests would get a link to a call of Google's in place of the one that was asked for, or keep one that was to be
 * replaced or removed.
 */
function requireOwnCall(conferenceData: unknown, { conferenceData: call }: Found = {}): void {
  if (conferenceData === undefined || (call && includesRecord(call, conferenceData))) return
  const isNew = Boolean(Object(conferenceData).createRequest)
  const link = linkElsewhere(conferenceData)
  if (link && !isNew)
    throw new ExplainedError(
      `Google makes links only to calls of its own. ${link} can stand in “location” or “description”.`,
    )
  if (call && !(isNew && !linkElsewhere(call)))
    throw new Unclear(
      'The event has a video call, which can only be replaced or removed in Google Calendar itself.',
    )
}

/** The folders that a file leaves as it moves into another one. Google wants both at once, and models only know their names. */
async function leftBy(input: Input, read: ReturnType<typeof addressReader>): Promise<Input> {
  const { addParents, fileId } = input
  if (!addParents) return {}
  const { parents = [] } = (await read('files/{fileId}', { fileId })) ?? {}
  const left = parents.filter(folder => folder !== addParents)
  return { removeParents: left.length > 0 ? left.join(',') : undefined }
}

/** The same by their names, as what stands in place of the new one until now. */
async function foldersLeft(input: Input, read: ReturnType<typeof addressReader>): Promise<Input> {
  const { removeParents } = await leftBy(input, read)
  if (!removeParents) return {}
  const names = String(removeParents)
    .split(',')
    .map(async fileId => {
      const folder = await read('files/{fileId}', { fileId })
      return (folder && labelOfFound(folder)) ?? nameForUnnamed(fileId)
    })
  return { addParents: (await Promise.all(names)).join(', ') }
}

interface Replaced {
  readonly replaceAllText?: { readonly occurrencesChanged?: number }
  readonly findReplace?: { readonly occurrencesChanged?: number }
}

/** Fails where a text was to be replaced that isn't there. For Google, that is a success. */
function requireEffect(answer: unknown): void {
  const { replies = [] } = (answer ?? {}) as { readonly replies?: readonly Replaced[] }
  const isIdle = ({ replaceAllText, findReplace = replaceAllText }: Replaced) =>
    findReplace !== undefined && !findReplace.occurrencesChanged
  if (replies.length === 0 || !replies.every(isIdle)) return
  discountChange()
  throw new ExplainedError(
    'Nothing was replaced: the text to be replaced isn’t there. Check how it is written.',
  )
}

const REPEATS = /recur|repeat|rrule/i

/**
 * Fails where a text or a repetition would be lost, since the service has no field for it: an empty file would be made, or a
 * single date. What stands there already stays, and models pass it along. A model gets a second try only where the text belongs
 * into another field, or into another step, such as that of a slide. Elsewhere it would just leave it out.
 */
function requireWhole(
  input: Input,
  taken: Input,
  { id, platformId, bodySchema, queryParams }: Capability,
  present: object = {},
): void {
  // A file that is to move says where by another field.
  const isFolder = (name: string) =>
    name === 'parents' && !taken.addParents && queryParams.some(param => param.name in MOVES)
  const sent = JSON.stringify(taken)
  const [lost] = Object.entries(input).filter(
    ([name, value]) =>
      !(name in taken) &&
      (CONTENT.test(name) || REPEATS.test(name) || isFolder(name)) &&
      flattenFields(value).some(field => [field.value].flat().some(Boolean)) &&
      !includesRecord(present, { [name]: value }) &&
      !sent.includes(JSON.stringify(value)),
  )
  if (!lost) return
  const [name, value] = lost
  const text = typeof value === 'string' ? value : JSON.stringify(value)
  const { body, start, description } = bodySchema?.properties ?? {}
  // What describes a file isn't in it, but what describes an event is all that it can say.
  const hasPlace =
    isFolder(name) || (!REPEATS.test(name) && (id.includes('/') || Boolean(body ?? (start && description))))
  throw new (hasPlace ? ExplainedError : Unclear)(
    `${nameOfService(platformId)} takes no “${name}” here, so this would be missing: “${clipLine(text, 200)}”. Nothing was done. Ask for it without that, or in another service.`,
  )
}

const FREE_TIME = 'freebusy.query'

/** How a list is read: up to as many entries as are wanted. Nothing for what is neither that nor somebody's free time. */
function readingOn(capability: Capability, all: readonly Capability[]): Pick<Operation, 'run'> | undefined {
  const size = sizeFieldOf(capability)
  if (!size && capability.id !== FREE_TIME) return undefined
  return {
    async run(token, input) {
      // Asked for no calendar, Google tells of no busy time, as if all were free.
      const isOwn = capability.id === FREE_TIME && isBlank(input.items ?? null)
      const asked = isOwn ? { ...input, items: [{ id: 'primary' }] } : input
      const whole = inputFor(capability, '', undefined, withLocalDays(asked))
      const answer = size
        ? await readList(capability, whole, howManyToRead(input, size, isOfSpan(capability, input)), token)
        : await executeCapability(capability, whole, token)
      const told = JSON.stringify(whole)
      const isMain = ['events.list', FREE_TIME].includes(capability.id) && told.includes('"primary"')
      const notRead = isMain
        ? (await otherCalendars(all, token)).filter(({ calendarId = '' }) => !told.includes(calendarId))
        : []
      if (notRead.length === 0) return answer
      const more = notRead.length - MOST_NAMED
      const named = [...notRead.slice(0, MOST_NAMED), ...(more > 0 ? [{ calendar: `and ${more} more` }] : [])]
      return { calendarsNotRead: named, ...(answer as object) }
    },
  }
}

/** An agent may read each calendar that it is told of, and only a few things in a row. */
const MOST_NAMED = 5

interface Calendar {
  readonly id?: string
  readonly accessRole?: string
  readonly summary?: string
  readonly summaryOverride?: string
  readonly selected?: boolean
  readonly primary?: boolean
}

async function calendarsOf(all: readonly Capability[], token: string): Promise<readonly Calendar[]> {
  const list = all.find(({ id }) => id === 'calendarList.list')
  try {
    const { items = [] } = ((list && (await executeCapability(list, {}, token))) ?? {}) as {
      readonly items?: readonly Calendar[]
    }
    return items
  } catch (error) {
    console.warn('[Acting] The other calendars can’t be listed:', messageOf(error))
    return []
  }
}

/**
 * The calendars that Google's page shows together with the main one: whoever is free in that alone may not be. Those of others,
 * such as holidays, come last.
 */
const otherCalendars = async (all: readonly Capability[], token: string) =>
  (await calendarsOf(all, token))
    .filter(({ selected, primary }) => selected && !primary)
    .sort((a, b) => Number(isOfOthers(a)) - Number(isOfOthers(b)))
    .map(({ id, summary, summaryOverride: calendar = summary }) => ({ calendar, calendarId: id }))

const isOfOthers = ({ accessRole = '' }: Calendar) => /reader$/i.test(accessRole)

/** Users know their calendars by name, and Google only by addresses. */
async function withCalendarId(
  input: Input,
  all: readonly Capability[],
  token: string,
  field = 'calendarId',
): Promise<Input> {
  const name = textOfField(input, field)
  if (!name || name === 'primary' || name.includes('@')) return input
  const calendars = await calendarsOf(all, token)
  const called = (nameOf: (calendar: Calendar) => string | undefined) =>
    calendars.filter(each => nameOf(each)?.toLowerCase() === name.toLowerCase())
  // Another one can have this name for its owner alone.
  const shown = called(({ summary, summaryOverride = summary }) => summaryOverride)
  const [found, ...others] = shown.length > 0 ? shown : called(({ summary }) => summary)
  if (others.length > 0) {
    const ids = [found, ...others].map(each => each?.id).join(', ')
    throw new Unclear(`There are several calendars “${name}”: ${ids}. Give the address of the one you mean.`)
  }
  if (found) return { ...input, [field]: found.id }
  if (calendars.length === 0) return input
  const names = calendars.map(({ summary, summaryOverride = summary }) => `“${summaryOverride}”`).join(', ')
  throw new ExplainedError(`There is no calendar “${name}”, only ${clipLine(names, 300)}.`)
}

/** Microsoft's events are always those of a span. */
const isOfSpan = ({ id }: Capability, input: Input) =>
  id === 'me.events.list' || Object.values(input).some(value => /\d{4}-\d\d-\d\d/.test(String(value)))

const MOVING =
  'The day alone, such as 2026-03-04, keeps the hour, or stays a whole day. Without an end, it lasts as long as before. With the day after it as end, it becomes a whole day'

/** As models are told it. Schemas that are only named there are known to them. */
function schemaOf(capability: Capability) {
  const { httpMethod, pathParams, queryParams, bodySchema } = capability
  const size = sizeFieldOf(capability)
  const params = [...pathParams, ...queryParams].map(
    ({ name, type, description, default: usual, ...param }) => [
      name,
      name === size
        ? { type, description: HOW_MANY }
        : {
            type,
            enum: param.enum,
            description: [
              description,
              usual && `Default: ${usual}`,
              goesByName(name) && 'Its name will do',
              hintFor(capability, name),
            ]
              .filter(Boolean)
              .join('. '),
          },
    ],
  )
  const { properties = {} } = bodySchema ?? {}
  const { start } = properties
  const isMoving = start && hintFor(capability, pathParams.at(-1)?.name ?? '')
  const needed = pathParams.filter(param => param.default === undefined).map(({ name }) => name)
  // What is new has to begin at some time, or to be for somebody. The services would take it without.
  if (httpMethod === 'POST') needed.push(...['start', 'toRecipients'].filter(name => name in properties))
  return {
    type: 'object',
    properties: {
      ...Object.fromEntries(params),
      ...properties,
      ...(isMoving && {
        start: { ...start, description: [start.description, MOVING].filter(Boolean).join('. ') },
      }),
    },
    required: [...new Set([...needed, ...(bodySchema?.required ?? [])])],
  }
}
