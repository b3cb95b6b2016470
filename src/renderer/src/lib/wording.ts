import { grouped } from '../../shared/grouped.ts'

export { grouped }

// How times, counts and titles are written. Dates and numbers follow the user's region, but their digits are always 0
// to 9, since the text around them is English.
const DIGITS = { numberingSystem: 'latn' } as const

/** Renewed each minute, since the user may have travelled into another time zone. */
function forms(options: Intl.DateTimeFormatOptions) {
  let format: Intl.DateTimeFormat | undefined
  let madeAt = 0
  return {
    format(moment: Date): string {
      if (!format || Math.abs(Date.now() - madeAt) > 60_000) {
        format = new Intl.DateTimeFormat(undefined, { ...options, ...DIGITS })
        madeAt = Date.now()
      }
      return format.format(moment)
    },
  }
}
const date = forms({})
const time = forms({ hour: '2-digit', minute: '2-digit', hourCycle: 'h23' })
const day = forms({ day: 'numeric', month: 'short' })
const year = forms({ day: 'numeric', month: 'short', year: 'numeric' })
const weekday = forms({ weekday: 'long', day: 'numeric', month: 'long' })
const full = forms({ dateStyle: 'medium', timeStyle: 'short', hourCycle: 'h23' })

type Moment = string | number | Date

export const isSameDay = (a: Moment, b: Moment): boolean =>
  new Date(a).toDateString() === new Date(b).toDateString()

/** A time for a list. For today, only the hour is shown, so what is `memo` needs `useToday` with it. */
export function when(iso: string, now = new Date()): string {
  const date = new Date(iso)
  if (Number.isNaN(date.getTime())) return iso
  if (isSameDay(date, now)) return time.format(date)
  if (date.getFullYear() !== now.getFullYear()) return year.format(date)
  return `${day.format(date)}, ${time.format(date)}`
}

/** As `when`, but shorter: the hour for today, and only the day for anything older. */
export function shortWhen(iso: string): string {
  const date = new Date(iso)
  return (isSameDay(date, new Date()) ? time : day).format(date)
}

/** The hour alone, for entries that stand below their day. */
export const timeOf = (iso: string): string => time.format(new Date(iso))

/** The day in numbers, for lines that are long already. */
export const dateOf = (iso: string): string => date.format(new Date(iso))

/** The day alone, such as "2026-03-04". */
export const plainDay = (iso: string): string => new Date(iso).toLocaleDateString('sv')

/** A day as the heading of what happened on it. */
export const dayOf = (iso: string): string => weekday.format(new Date(iso))

/** When a conversation was last continued. */
export function lastActive(iso: string): string {
  const date = new Date(iso)
  return `${day.format(date)} · ${time.format(date)}`
}

/** Date and time in full, for a single record. */
export function inFull(iso: string): string {
  const date = new Date(iso)
  return Number.isNaN(date.getTime()) ? iso : full.format(date)
}

export const money = (amount: number, currency: string): string =>
  amount.toLocaleString(undefined, { ...DIGITS, style: 'currency', currency })

export const plural = (count: number, one: string, many = `${one}s`): string => (count === 1 ? one : many)

export const counted = (count: number, one: string, many?: string): string =>
  `${grouped(count)} ${plural(count, one, many)}`

/** The main process and lists cut titles at this length, also in the middle of a word. */
const TITLE_LENGTH = 80

export const shortTitle = (text: string): string =>
  text.length < TITLE_LENGTH ? text : `${text.slice(0, TITLE_LENGTH).replace(/\s+\S*$/, '')}…`

export const capitalised = (words: string): string => words.charAt(0).toUpperCase() + words.slice(1)

/** The name of a list for those who don't see its filters: users of screen readers, and the chief. */
export const listName = (name: string, ...only: readonly unknown[]): string =>
  [name, ...only.filter(Boolean).map(part => `only those ${part}`)].join(', ')

export const quoted = (titles: readonly string[]): string => titles.map(title => `“${title}”`).join(', ')
