import { messageOf } from '../../../../../shared/index.ts'

interface Sample {
  readonly text: string
  /** The fields of the first entry that can identify it. */
  readonly fields: readonly string[]
  readonly guess?: string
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
  const items = itemsOf(text)
  if (!items) return only(text.slice(0, 500))
  const [first] = items
  const shown = JSON.stringify(items.slice(0, 2), null, 2)
  if (typeof first !== 'object' || first === null || Array.isArray(first)) return only(shown)
  const fields = Object.entries(first).flatMap(([name, value]) =>
    typeof value === 'string' || typeof value === 'number' ? name : [],
  )
  return { text: shown, fields, guess: guessIdField(first as Record<string, unknown>, fields) }
}

/** The list in an answer; null if there is none. */
function itemsOf(text: string): unknown[] | null {
  try {
    const value = JSON.parse(text)
    const items = Array.isArray(value) ? value : (value?.items ?? value?.results ?? value?.data ?? [value])
    return Array.isArray(items) ? items : null
  } catch {
    return null
  }
}

const IDS = ['id', 'message_id', 'thread_id', 'issue_id', 'pr_id', 'node_id', 'uid', 'uuid', 'key']

/** The field that most likely identifies an entry; none if all of them hold something larger, which can't. */
function guessIdField(
  item: Readonly<Record<string, unknown>>,
  fields: readonly string[],
): string | undefined {
  const isText = (name: string) => typeof item[name] === 'string'
  return (
    IDS.find(isText) ?? fields.find(name => isText(name) && /(_id|Id)$/.test(name)) ?? fields[0] ?? undefined
  )
}
