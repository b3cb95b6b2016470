import { identifierInWords } from '../../frame/errors/index.ts'
import { type Action, type Called, type Input, isRecord } from './action.ts'
import { personIn } from './services/people.ts'
import { lastDay, timeIn, withLocalTimes } from './services/times.ts'

/** What an action is done with, and what that replaces, in words of the user. What an MCP server gets stays as it is. */
export const inputInUsersWords = ({ route, input, present = {}, called }: Action) =>
  route === 'rest'
    ? { input: readable(withLocalTimes(input), called), present: readable(withLocalTimes(present)) }
    : { input, present: {} }

/** The halves of a change to a list, which have other names for models. */
const HALVES: Readonly<Record<string, string>> = { comes: 'added', goes: 'removed' }

/** A list in which nothing changes. */
const isIdle = (value: unknown): boolean =>
  isRecord(value) && Object.keys(HALVES).every(half => Array.isArray(value[half]) && value[half].length === 0)

/** An input with words for its fields, names for its ids, and one text for each person and time. */
function readable(record: object, called: Called = {}, path = ''): Input {
  const told: Record<string, unknown> = {}
  for (const [name, value] of Object.entries(record)) {
    const half = HALVES[name]
    if (value === undefined || isIdle(value) || (half && [value].flat().length === 0)) continue
    const known = called[path + name]
    const label = half ?? wordsFor(name, known !== undefined)
    // What else is known of somebody doesn't matter when they go.
    const entries =
      name === 'goes'
        ? [value].flat().map(each => personIn(Object(each))?.person ?? each)
        : name === 'end' && isRecord(value)
          ? lastDay(value)
          : value
    const whole = known ?? counted(name, value) ?? tell(entries, called, `${path}${name}.`)
    const parts = isRecord(whole) && !Array.isArray(whole) ? Object.entries(whole) : []
    const fields = parts.length > 0 ? parts : [['', whole] as const]
    for (const [part, each] of fields) {
      const words = `${label} ${part}`.trim()
      // Nothing may be hidden by another field that reads the same.
      told[words in told ? `${path}${name} ${part}`.trim() : words] = each
    }
  }
  return told
}

/** Services count rows, columns and slides from 0, and people from 1. */
const counted = (field: string, value: unknown): string | undefined =>
  typeof value === 'number' && /index$/i.test(field) ? `${value}, counted from 0` : undefined

const wordsFor = (field: string, isNamed: boolean): string =>
  isNamed && field === 'id'
    ? 'which'
    : identifierInWords(field)
        .toLowerCase()
        .replace(/ id(s?)$/, '$1')

function tell(value: unknown, called: Called, path: string): unknown {
  if (Array.isArray(value))
    return value.map((each, at) => called[path + at] ?? tell(each, called, `${path}${at}.`))
  if (!isRecord(value)) return value
  const { person, others = {} } = personIn(value) ?? {}
  if (!person) return timeIn(value) ?? readable(value, called, path)
  const more = Object.entries(readable(others)).map(
    ([name, each]) => `${name}: ${isRecord(each) ? JSON.stringify(each) : each}`,
  )
  return [person, ...more].join(', ')
}
