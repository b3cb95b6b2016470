/** One thing in a service's list. */
export type Item = Readonly<Record<string, unknown>>

/** Where services keep the list in an answer. */
const LISTS = ['value', 'items', 'results', 'data', 'files', 'conferenceRecords'] as const

/** The field in which an answer has its list, if it has one. */
export function listNameIn(answer: unknown): string | undefined {
  if (typeof answer !== 'object' || answer === null || Array.isArray(answer)) return undefined
  const lists = Object.keys(answer).filter(name => Array.isArray((answer as Item)[name]))
  return LISTS.find(name => lists.includes(name)) ?? lists[0]
}

/** The items that an answer lists, or the answer itself where it is none. What isn't an object can't be told apart. */
export function itemsIn(answer: unknown): Item[] {
  const lists = answer as Partial<Record<(typeof LISTS)[number], unknown>> | null
  const name = Array.isArray(answer) ? undefined : LISTS.find(list => lists?.[list] != null)
  const found = [name ? lists?.[name] : answer].flat()
  const items = found.filter((item): item is Item => typeof item === 'object' && item !== null)
  // These go by their names.
  return name === 'conferenceRecords' ? items.map(item => ({ id: item.name, ...item })) : items
}
