import { unveil } from './veil.ts'

interface Node {
  type: string
  value?: string
  url?: string
  title?: string | null
  alt?: string | null
  children?: Node[]
  data?: { hProperties: Record<string, string> }
  position?: { start: { offset: number; column: number }; end: { offset: number } }
}

const OWN_DIRECTION = ['paragraph', 'heading', 'list', 'table', 'blockquote']

/**
 * Adapts Markdown to what models write: a line break stays one, markup is text to be read, columns stay under each
 * other, and each block runs in the direction of its own script.
 */
export function forReading() {
  return (tree: object, source: object) => {
    const root = tree as Node
    root.children = root.children?.map(node => columnsOf(node, String(source)) ?? node)
    adapt(root, 0)
  }
}

/**
 * A line with two blanks or a tab between words, which stand there to align columns. After a sentence they mean
 * nothing.
 */
const ALIGNED = /^.*[^\s.!?:;,](?: {2,}|\t)\S/gm

/** Markdown knows no columns but those of its tables: a paragraph that has some is shown as it was written. */
function columnsOf({ type, children, position }: Node, source: string): Node | null {
  if (type !== 'paragraph' || !position || children?.some(child => child.type !== 'text')) return null
  const { start, end } = position
  const value = source.slice(start.offset - start.column + 1, end.offset)
  return (value.match(ALIGNED)?.length ?? 0) < 2 ? null : { type: 'code', value }
}

const MAX_DEPTH = 100
const WRITTEN = ['value', 'url', 'title', 'alt'] as const

function adapt(node: Node, depth: number): void {
  if (depth > MAX_DEPTH) throw new Error('The text is nested too deeply.')
  for (const key of WRITTEN) if (node[key]) node[key] = unveil(node[key])
  if (OWN_DIRECTION.includes(node.type)) node.data = { hProperties: { dir: 'auto' } }
  node.children = node.children?.flatMap(child => {
    const isText = child.type === 'text' || child.type === 'html'
    if (!isText) {
      adapt(child, depth + 1)
      return child
    }
    if (node.type === 'tableCell' && BREAK.test(child.value ?? '')) return { type: 'break' }
    const children = withBreaks(unveil(child.value ?? ''))
    const isBlock = child.type === 'html' && HOLDS_BLOCKS.includes(node.type)
    return isBlock ? { type: 'paragraph', children } : children
  })
}

/** This is how a table's cell has more than one line: Markdown has no line breaks there. */
const BREAK = /^<br\s*\/?>$/i

const HOLDS_BLOCKS = ['root', 'blockquote', 'listItem']

const withBreaks = (text: string): Node[] =>
  text
    .split(/\r?\n/)
    .flatMap((value, index) => [...(index ? [{ type: 'break' }] : []), { type: 'text', value }])
