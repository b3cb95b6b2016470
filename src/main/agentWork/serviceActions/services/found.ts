import { ExplainedError } from '../../../frame/errors/index.ts'
import { clip, fold, wordsIn } from '../../../frame/text/index.ts'
import { type Capability, executeCapability, inputFor } from '../../../services/connections/index.ts'
import type { Input } from '../action.ts'
import { textOfField, Unclear } from './operation.ts'
import { personIn } from './people.ts'
import { momentOf, type Timed, timesInDays } from './times.ts'

/** Something that can be changed, such as an event or a mail, as its service gives it. */
export interface Found extends Timed {
  readonly id?: string
  readonly name?: string
  /** Of a person, or of a domain whose people may see a file. */
  readonly displayName?: string
  /** Of a comment. */
  readonly content?: string
  readonly title?: string
  readonly summary?: string
  readonly subject?: string
  /** Of a spreadsheet. */
  readonly properties?: { readonly title?: string }
  readonly from?: { readonly emailAddress?: { readonly name?: string; readonly address?: string } }
  readonly receivedDateTime?: string
  /** Of a file or a comment. */
  readonly modifiedTime?: string
  readonly parentFolderId?: string
  /** Of a file: the folders in which it lies. */
  readonly parents?: readonly string[]
  /** Of an event. */
  readonly description?: string
  readonly location?: string
  readonly organizer?: Guest
  readonly creator?: Guest
  readonly attendees?: readonly Guest[]
  /** Of an event: its video call. */
  readonly conferenceData?: object
  /** The id of the series to which the event belongs. */
  readonly recurringEventId?: string
  readonly seriesMasterId?: string
}

type Ask = (id: string, input: Input) => Promise<unknown>

/** Somebody who takes part in an event, as Google tells it. */
interface Guest {
  readonly email?: string
  readonly displayName?: string
  /** Whether it is the user. */
  readonly self?: boolean
}

interface Kind {
  /** Matches the paths of capabilities for this kind. */
  readonly path: RegExp
  readonly field: string
  readonly hint: string
  /** Finds what fits the words, the best match first. */
  find(words: string, ask: Ask, input: Input): Promise<readonly Found[]>
}

const EVENT =
  'Or else a word that its title surely has, its day, its hour, or several of them, such as: dentist 2026-03-04 15:00. ' +
  'Of a series, the next one counts'

const KINDS: readonly Kind[] = [
  {
    path: /\/events\/\{eventId\}/,
    field: 'eventId',
    hint: EVENT,
    async find(words, ask, { calendarId }) {
      const { from, to, title, day, hour } = wantedIn(words)
      const { items } = (await ask('events.list', {
        ...(calendarId !== undefined && { calendarId }),
        ...(title && { q: title }),
        timeMin: from,
        timeMax: to,
      })) as { items?: Found[] }
      const found = eventsAt(day, hour, items)
      const wanted = wordsIn(title)
      const others = found.filter(event => !isByUserAlone(event, wanted))
      const isCalled = ({ summary = '' }: Found) => wanted.every(word => fold(summary).includes(word))
      return others.some(isCalled) ? others : found
    },
  },
  {
    path: /^\/me\/events\/\{id\}/,
    field: 'id',
    hint: EVENT,
    async find(words, ask) {
      const { from, to, title, day, hour } = wantedIn(words)
      const span = { startDateTime: from, endDateTime: to, $top: 1000 }
      const { value = [] } = (await ask('me.events.list', span)) as { value?: Found[] }
      const wanted = wordsIn(title)
      const isCalled = ({ subject = '' }: Found) => wanted.every(word => fold(subject).includes(word))
      return eventsAt(day, hour, value.filter(isCalled))
    },
  },
  {
    path: /^\/me\/messages\/\{id\}/,
    field: 'id',
    hint: 'Or else a search that finds it, such as: from:bob lunch. Before it, “newest” means the latest of several',
    async find(words, ask) {
      const [, newest, search = ''] = /^(newest\b:?)?\s*(.*)$/i.exec(words) ?? []
      const [found, bin] = await Promise.all([
        ask('me.messages.list', { $top: 25, ...(search && { $search: search.replaceAll('"', ' ') }) }),
        ask(DELETED, {}),
      ])
      const mails = ((found as { value?: Found[] }).value ?? [])
        .filter(({ parentFolderId }) => parentFolderId !== (bin as Found).id)
        .sort((a, b) => (b.receivedDateTime ?? '').localeCompare(a.receivedDateTime ?? ''))
      return newest ? mails.slice(0, 1) : mails
    },
  },
]

/** The folder for deleted mails, which are left out. Searches go through all folders. */
const DELETED = 'me.mailFolders.deletedItems'

const kindOf = ({ path }: Capability): Kind | undefined => KINDS.find(kind => kind.path.test(path))

/** A hint for the model about what can be written in a field instead of an id. */
export function hintFor(capability: Capability, field: string): string | undefined {
  const kind = kindOf(capability)
  return kind?.field === field ? kind.hint : undefined
}

export const isId = (given: string) => /^(?=.*\d)[\w=-]{15,}$/.test(given) && !/\d{4}-\d\d-\d\d/.test(given)

/** Replaces the description of an event or mail with its id. If several fit, the error lists them to choose from. */
export async function withFoundId(
  capability: Capability,
  offered: readonly Capability[],
  input: Input,
  token: string,
): Promise<Input> {
  const kind = kindOf(capability)
  const words = kind ? textOfField(input, kind.field) : ''
  if (!kind || !words || isId(words)) return input
  const ask: Ask = (id, given) => {
    const list = offered.find(each => each.id === (id === DELETED ? 'me.messages.list' : id))
    if (!list) throw new ExplainedError(`${id} isn't offered.`)
    const bin = { ...list, id, path: '/me/mailFolders/deleteditems', queryParams: [] }
    return executeCapability(id === DELETED ? bin : list, inputFor(list, '', undefined, given), token)
  }
  const all = await kind.find(words, ask, input)
  const same = all.filter(({ summary, subject = summary }) => subject?.toLowerCase() === words.toLowerCase())
  const found = same.length > 0 ? same : all
  const [first, ...others] = found
  if (!first) {
    throw new ExplainedError(`Nothing was found with “${words}”. Say it in other words, or name the day.`)
  }
  if (others.length > 0 && capability.safety !== 'read_only') {
    const names = found.map(each => `“${labelOfFound(each)}”`).join(', ')
    throw new Unclear(
      `“${words}” could be any of these: ${clip(names, 400)}. Say which one, such as by its day.`,
    )
  }
  return { ...input, [kind.field]: first.id }
}

/** The name of an event or mail, with what tells it from others of the same name. */
export function labelOfFound(found: Found, now: Timed = {}): string | undefined {
  const { from, properties, recurrence, type } = found
  const isSeries = Boolean(recurrence) || type === 'seriesMaster'
  const names = [found.name, found.title, found.summary, found.subject, properties?.title]
  const name = [...names, personIn(found)?.person, found.displayName, found.content].find(
    each => typeof each === 'string',
  )
  const sender = from?.emailAddress?.name ?? from?.emailAddress?.address
  const times = [found, now].flatMap(event => {
    const { start } = timesInDays(event)
    return start ? [whenIs(start)] : []
  })
  const when = [...new Set(times)].join(' → ')
  const more = found.start ? (isSeries ? `the whole series, ${when}` : when) : sender && `from ${sender}`
  return name && more ? `${name} (${more})` : name
}

const HALF_A_YEAR_MS = 182 * 24 * 3_600_000

/** Without a year, people take a day for the nearest one of that name. In December, a model can give “4 January” the old year. */
function whenIs(time: NonNullable<Timed['start']>): string {
  const moment = momentOf(time)
  const isFar = Math.abs(moment.getTime() - Date.now()) > HALF_A_YEAR_MS
  return moment.toLocaleString('en-GB', {
    weekday: 'short',
    day: 'numeric',
    month: 'short',
    ...(isFar && { year: 'numeric' }),
    ...(!time.date && { hour: '2-digit', minute: '2-digit' }),
  })
}

/** The day and the hour in a description. Without a day, the event is one of the coming year. */
function wantedIn(words: string) {
  const [day = ''] = /\d{4}-\d\d-\d\d/.exec(words) ?? []
  const hour = /\d?\d:\d\d/.exec(words)?.[0].padStart(5, '0')
  const from = day ? new Date(`${day}T00:00`) : new Date()
  const to = new Date(from)
  if (day) to.setDate(to.getDate() + 1)
  else to.setFullYear(to.getFullYear() + 1)
  const title = words
    .replace(/\d{4}-\d\d-\d\dT?/, ' ')
    .replace(/\d?\d:\d\d(:\d\d)?/, ' ')
    .trim()
  return { from: from.toISOString(), to: to.toISOString(), title, day, hour }
}

/**
 * The events on this day that begin at this hour, if they were named. Of a series, only the next date is kept. Whole days begin
 * at midnight in Greenwich for Microsoft, so those beside the wanted one come as well.
 */
function eventsAt(day: string, hour: string | undefined, events: readonly Found[] = []): readonly Found[] {
  const seriesOf = ({ id, recurringEventId, seriesMasterId }: Found) =>
    recurringEventId ?? seriesMasterId ?? id
  const known = new Set<string | undefined>()
  return events
    .filter(event => !hour || momentOf(timesInDays(event).start).toTimeString().startsWith(hour))
    .filter(event => !day || isOn(day, timesInDays(event)))
    .filter(event => !known.has(seriesOf(event)) && known.add(seriesOf(event)))
}

/**
 * Google also looks at who takes part, and so finds the user's own name in every event. Other guests can be what is meant: the
 * lunch with Ben as well as his birthday.
 */
function isByUserAlone(event: Found, wanted: readonly string[]): boolean {
  const { summary, description, location, organizer = {}, creator = {}, attendees = [] } = event
  const { true: own = [], false: others = [] } = Object.groupBy(
    [organizer, creator, ...attendees],
    ({ self = false }) => String(self),
  )
  const namesOf = (guests: readonly Guest[]) => guests.flatMap(each => [each.displayName, each.email])
  const user = fold(namesOf(own).join(' '))
  const rest = fold([summary, description, location, ...namesOf(others)].join(' '))
  return wanted.some(word => user.includes(word) && !rest.includes(word))
}

const isOn = (day: string, { start, end }: Timed): boolean =>
  !(start?.date && end?.date) || (start.date <= day && day < end.date)
