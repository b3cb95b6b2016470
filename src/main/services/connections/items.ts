/** An entry of a service's list. */
export type Item = Readonly<Record<string, unknown>>

/** The fields in which services have the list of an answer. */
const LISTS = ['value', 'items', 'results', 'data', 'files', 'conferenceRecords'] as const

/** The field in which an answer has its list, if it has one. */
export function listNameIn(answer: unknown): string | undefined {
  if (typeof answer !== 'object' || answer === null || Array.isArray(answer)) return undefined
  const lists = Object.keys(answer).filter(name => Array.isArray((answer as Item)[name]))
  return LISTS.find(name => lists.includes(name)) ?? lists[0]
}

/**
 * The entries of the list in an answer, or the answer itself if it has none. Entries that aren't objects are left out,
 * since they can't be told apart.
 */
export function itemsIn(answer: unknown): Item[] {
  const lists = answer as Partial<Record<(typeof LISTS)[number], unknown>> | null
  const name = Array.isArray(answer) ? undefined : LISTS.find(list => lists?.[list] != null)
  const found = [name ? lists?.[name] : answer].flat()
  const items = found.filter((item): item is Item => typeof item === 'object' && item !== null)
  // These have no id, but a unique name.
  return name === 'conferenceRecords' ? items.map(item => ({ id: item.name, ...item })) : items
}
