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
  readonly uri?: string
  readonly mimeType?: string
  readonly resource?: { readonly uri?: string; readonly text?: string }
}

/** What people and models read of a result. */
export function extractText({ content, structuredContent, isError }: McpToolResult): string {
  if (isError) return `Error: ${content.find(isText)?.text ?? 'MCP tool returned an error'}`
  const text = content.flatMap(item => textOf(item) ?? []).join('\n')
  if (text) return text
  if (structuredContent) return JSON.stringify(structuredContent, null, 2)
  return content.length > 0 ? content.map(named).join('\n') : '[]'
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

/** A picture's data would say nothing, at great length. */
function named({ type, name, uri, resource, mimeType }: ContentItem): string {
  const known = [name, uri ?? resource?.uri, mimeType].filter(Boolean)
  return `[${[type, ...known].join(' ')}]`
}
