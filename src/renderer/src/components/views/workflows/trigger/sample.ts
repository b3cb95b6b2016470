import { messageOf } from '../../../../../shared/index.ts'

interface Sample {
  readonly text: string
  /** The fields of the first entry that can identify it. */
  readonly fields: readonly string[]
  readonly guess?: string
  /** The field in which the answer has its list, where its name doesn't say that. */
  readonly listField?: string
}

/** Calls a tool once, so that the user can see what its entries look like. */
export async function takeSample(credId: string, tool: string): Promise<Sample> {
  const only = (text: string): Sample => ({ text, fields: [] })
  let text: string
  try {
    const answer = await window.tavik.platforms.mcpCallTool(credId, tool, {})
    if (!answer.ok) return only(`Error: ${answer.error}`)
    text = answer.text ?? ''
  } catch (error) {
    return only(`Error: ${messageOf(error)}`)
  }
  const found = listIn(text)
  if (!found) return only(text.slice(0, 500))
  const { items, listField } = found
  const [first] = items
  const shown = JSON.stringify(items.slice(0, 2), null, 2)
  if (!isRecord(first)) return { ...only(shown), listField }
  const fields = Object.keys(first).filter(name => isPlain(first[name]))
  return { text: shown, fields, guess: guessIdField(first, fields), listField }
}

const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

const isPlain = (value: unknown): boolean => typeof value === 'string' || typeof value === 'number'

/** The list in an answer; null if there is none. */
function listIn(text: string): { readonly items: unknown[]; readonly listField?: string } | null {
  try {
    const value = JSON.parse(text)
    const known = Array.isArray(value) ? value : (value?.items ?? value?.results ?? value?.data)
    if (known) return Array.isArray(known) ? { items: known } : null
    const listField = listFieldOf(value)
    return listField ? { items: value[listField], listField } : { items: [value] }
  } catch {
    return null
  }
}

/**
 * Many servers name a list after what is in it, and say beside it how many there are: that number is the same once something
 * has gone and something else has come.
 */
function listFieldOf(answer: unknown): string | undefined {
  if (!isRecord(answer) || IDS.some(name => isPlain(answer[name]))) return undefined
  const lists = Object.keys(answer).filter(name => {
    const list = answer[name]
    return Array.isArray(list) && list.every(isRecord)
  })
  return lists.find(name => (answer[name] as unknown[]).length > 0) ?? lists[0]
}

const IDS = ['id', 'message_id', 'thread_id', 'issue_id', 'pr_id', 'node_id', 'uid', 'uuid', 'key']

/** The field that most likely identifies an entry; none if all of them hold something larger, which can't. */
function guessIdField(
  item: Readonly<Record<string, unknown>>,
  fields: readonly string[],
): string | undefined {
  const isText = (name: string) => typeof item[name] === 'string'
  return (
    IDS.find(isText) ??
    fields.find(name => isText(name) && /(_id|Id)$/.test(name)) ??
    IDS.find(name => fields.includes(name)) ??
    fields[0]
  )
}
