import type { Agent, AnomalyFlag } from '../../../contract/index.ts'
import { normalizeLineEndings } from '../../frame/storage/index.ts'
import { contentBeyondScaffold } from '../../records/agents/index.ts'

/** Something that an agent's Memory.md tells. */
export interface Entry {
  readonly text: string
  /** In milliseconds. An entry without a time has that of the one before it. */
  readonly at: number
  readonly isDated: boolean
}

/** Separates two entries. Those of the chief are lines that begin with their time. */
const BETWEEN = /^---$|^(?=- \d{4}-\d\d-\d\d \d\d:\d\d )/m
const TIME = /^(?:Date:|-) (\d{4}-\d\d-\d\d(?:T\S+| \d\d:\d\d))/m

/** The entries of an agent's Memory.md, in the file's order. */
export function entriesOf({ id }: Agent): Entry[] {
  let last = 0
  return normalizeLineEndings(contentBeyondScaffold(id, 'Memory.md'))
    .split(BETWEEN)
    .map(part => part.trim())
    .filter(Boolean)
    .map(text => {
      const own = Date.parse(TIME.exec(text)?.[1] ?? '')
      const isDated = !Number.isNaN(own)
      if (isDated) last = own
      return { text, at: last, isDated }
    })
}

/** Whether the entry has this text in it, however a model has quoted it. */
export const entryContains = (entry: Entry, text: string): boolean => words(entry.text).includes(words(text))

export const isFlagged = (entry: Entry, { id }: Agent, flags: readonly AnomalyFlag[]): boolean =>
  flags.some(({ targetAgentId, flaggedEntry }) => targetAgentId === id && entryContains(entry, flaggedEntry))

const words = (text: string) => ` ${text.replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ').trim()} `
