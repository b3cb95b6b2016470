import { ExplainedError } from '../../errors/index.ts'

export interface McpToolResult {
  readonly content: readonly ContentItem[]
  /** The same as data, from servers that tell what their tools answer. */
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
 * A file in letters, as servers also put it into texts and data: the beginning of a picture, or more in one word than a
 * token or a cursor has, perhaps on many lines. The text may be JSON itself, and keeps its escaped signs.
 */
const FILE =
  /(?:(?<=\\[nrt])|(?<![\w+/\\]))(?:(?:iVBORw0KGgo|\/9j\/|R0lGOD|UklGR)[\w+/-]{20,}|[\w+/-]{1000,}|(?:[\w+/-]{60,76}(?:\r?\n|(?:\\+[rn])+)){12,}[\w+/-]*)={0,2}/g

/** An answer without the files in it: nobody can read them there, and a model would have to hold them. */
export const withoutFiles = <T>(answer: T): T =>
  JSON.parse(JSON.stringify(answer), (_, value) =>
    typeof value === 'string' ? value.replace(FILE, notKept) : value,
  )

/** A line of dashes is no file. */
const notKept = (data: string): string =>
  /\d/.test(data) && /[a-z]/.test(data) && /[A-Z]/.test(data)
    ? `[${data.length.toLocaleString('en')} characters of a file, not kept]`
    : data

/** What people and models read of a result. */
export function extractText({ content, structuredContent, isError }: McpToolResult): string {
  if (isError) return `Error: ${content.find(isText)?.text ?? 'MCP tool returned an error'}`
  // Most servers say the same in words.
  const data = !content.some(textOf) && structuredContent ? [JSON.stringify(structuredContent, null, 2)] : []
  return [...data, ...content.map(item => textOf(item) ?? named(item))].join('\n') || '[]'
}

/** A result as data, as some servers send it; others send JSON, whole or a text for each item. */
export function dataIn(result: McpToolResult): unknown {
  if (result.isError) throw new ExplainedError(extractText(result))
  const texts = result.content.filter(isText).map(({ text = '' }) => text)
  if (result.structuredContent) return result.structuredContent
  try {
    return texts.length === 1 ? JSON.parse(texts[0] ?? '') : texts.map(text => JSON.parse(text))
  } catch {
    throw new ExplainedError('The answer isn’t a list of items. Choose another tool to watch.')
  }
}

const isText = ({ type }: ContentItem) => type === 'text'

/** Some servers hand over a file's text beside a remark about it. */
const textOf = (item: ContentItem) => (isText(item) ? (item.text ?? '') : item.resource?.text)

/** What has no text: the address of something, or a file such as a picture. */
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
