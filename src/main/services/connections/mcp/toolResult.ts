import { ExplainedError } from '../../../frame/errors/index.ts'
import { reasonIn } from '../../../frame/http/index.ts'

export interface McpToolResult {
  readonly content: readonly ContentItem[]
  /** The same content as data, if the server sends it. */
  readonly structuredContent?: Readonly<Record<string, unknown>>
  readonly isError: boolean
}

interface ContentItem {
  readonly type: string
  readonly text?: string
  readonly name?: string
  readonly title?: string
  readonly uri?: string
  readonly mimeType?: string
  readonly resource?: { readonly uri?: string; readonly mimeType?: string; readonly text?: string }
}

/**
 * A file encoded as text, which servers also put into texts and data. It is recognised by the beginning of a picture,
 * or by its length: no token or cursor has so many characters in one word. It may go over many lines. The text can be
 * JSON, so line breaks may be escaped.
 */
const FILE =
  /(?:(?<=\\[nrt])|(?<![\w+/\\]))(?:(?:iVBORw0KGgo|\/9j\/|R0lGOD|UklGR)[\w+/-]{20,}|[\w+/-]{1000,}|(?:[\w+/-]{60,76}(?:\r?\n|(?:\\+[rn])+)){12,}[\w+/-]*)={0,2}/g

/** An answer without encoded files. Nobody can read them there, and they would fill a model's memory. */
export const withoutFiles = <T>(answer: T): T =>
  JSON.parse(JSON.stringify(answer), (_, value) =>
    typeof value === 'string' ? value.replace(FILE, notKept) : value,
  )

/**
 * What stands in place of a file. A text without digits or without letters of both kinds is none, such as a line of
 * dashes.
 */
const notKept = (data: string): string =>
  /\d/.test(data) && /[a-z]/.test(data) && /[A-Z]/.test(data)
    ? `[${data.length.toLocaleString('en')} characters of a file, not kept]`
    : data

/** The text of a result, for people and models. */
export function extractText({ content, structuredContent, isError }: McpToolResult): string {
  if (isError) return `Error: ${content.find(isText)?.text ?? 'MCP tool returned an error'}`
  // The data is only needed if there is no text. Most servers say the same in both.
  const data = !content.some(textOf) && structuredContent ? [JSON.stringify(structuredContent, null, 2)] : []
  const texts = [...data, ...content.map(item => textOf(item) ?? named(item))]
  // Else the end of one would look like the beginning of the next.
  const gap = texts.some(text => /\n\r?\n/.test(text)) ? '\n\n' : '\n'
  return texts.join(gap) || '[]'
}

/** Whether the data is `{"result":…}`, as Python's official library sends whatever a tool returns but for records. */
export const isWrapped = ({ structuredContent }: McpToolResult): boolean =>
  isRecord(structuredContent) && Object.keys(structuredContent).join() === 'result'

/** The data of a result. Some servers send it as such, others as JSON, in one text or one for each entry. */
export function dataIn(result: McpToolResult): unknown {
  if (result.isError) throw new ExplainedError(extractText(result))
  const { content, structuredContent } = result
  const data = isWrapped(result) ? structuredContent?.result : structuredContent || undefined
  if (data !== undefined && typeof data !== 'string') return data
  const texts = data === undefined ? content.filter(isText).map(({ text = '' }) => text) : [data]
  try {
    return texts.length === 1 ? JSON.parse(texts[0] ?? '') : texts.map(text => JSON.parse(text))
  } catch {
    throw new ExplainedError('The answer isn’t a list of items. Choose another tool to watch.')
  }
}

/** What a result says as data; nothing if it is only text. */
export function knownIn(result: McpToolResult): unknown {
  try {
    return dataIn(result)
  } catch {
    return undefined
  }
}

const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/**
 * A result as the refusal that it is, where a server passes on `{"ok":false,"error":"…"}`, `{"error":"…"}` or “Error: …” as if
 * all were well.
 */
export function withRefusal(result: McpToolResult): McpToolResult {
  if (result.isError) return result
  const refusal = (text: string) => ({ content: [{ type: 'text', text }], isError: true })
  const known = knownIn(result)
  // Beside data, it is a text for people. Several are what was asked for, such as a log.
  const [, said] = (known === undefined && /^Error: (?!.*\nError: )(.+)/s.exec(extractText(result))) || []
  if (said) return refusal(said)
  // Where a tool returns a list, some servers put the error into one.
  const isAlone = Array.isArray(known) && known.length === 1 && Object.keys(Object(known[0])).length === 1
  const data = isAlone ? known[0] : known
  if (!isRecord(data) || !isRefusal(data)) return result
  const reason = reasonIn(JSON.stringify(data.error || data.message || data.description) ?? '')
  return refusal(reason || JSON.stringify(data))
}

/** Further behind, or in a record with an id, an error can be a part of what was asked for, such as the last one of a job. */
const isRefusal = (data: Readonly<Record<string, unknown>>): boolean => {
  const { ok, success, error, id } = data
  const isFirst = Object.keys(data)[0] === 'error' && id === undefined
  const begins = isFirst && Boolean(error) && JSON.stringify(error).length > 2
  return [ok, success].includes(false) || (begins && ![ok, success].includes(true))
}

const MORE = /^(has_?(more|next(_?page)?)|next_?(cursor|page|page_?token|token|link|url)|remaining_?count)$/i

/** Whether a result is the first page of a list. Each server says so in its own way, beside the list or around it. */
export function hasMorePages(result: McpToolResult): boolean {
  const goesOn = (value: unknown): boolean =>
    isRecord(value) &&
    Object.entries(value).some(([name, each]) =>
      isRecord(each)
        ? goesOn(each)
        : (MORE.test(name) && Boolean(each)) || (name === 'next' && /^https?:/.test(String(each))),
    )
  return goesOn(knownIn(result))
}

const isText = ({ type }: ContentItem) => type === 'text'

/** The text of an item. Some servers send a file's text next to a remark about it. */
const textOf = (item: ContentItem) => (isText(item) ? (item.text ?? '') : item.resource?.text)

/** A line for an item without text: the address of something, or a file such as a picture. */
function named({
  type,
  name,
  title = name,
  uri,
  resource,
  mimeType = resource?.mimeType,
}: ContentItem): string {
  if (type === 'resource_link') {
    return `${title ? `${title}: ` : ''}${uri}${mimeType ? ` (${mimeType})` : ''}`
  }
  return `[${[type, title, resource?.uri, mimeType].filter(Boolean).join(' ')}, not kept]`
}
