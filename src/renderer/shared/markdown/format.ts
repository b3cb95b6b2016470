interface Node {
  type: string
  value?: string
  children?: Node[]
  data?: { hProperties: Record<string, string> }
}

const OWN_DIRECTION = ['paragraph', 'heading', 'list', 'table', 'blockquote']

/**
 * Adapts Markdown to what models write: a line break stays one, markup is text to be read, and each block runs in
 * the direction of its own script.
 */
export function forReading() {
  return (root: object) => adapt(root as Node, 0)
}

const MAX_DEPTH = 100

function adapt(node: Node, depth: number): void {
  if (depth > MAX_DEPTH) throw new Error('The text is nested too deeply.')
  if (OWN_DIRECTION.includes(node.type)) node.data = { hProperties: { dir: 'auto' } }
  node.children = node.children?.flatMap(child => {
    const isText = child.type === 'text' || child.type === 'html'
    if (!isText) {
      adapt(child, depth + 1)
      return child
    }
    const children = withBreaks(child.value ?? '')
    const isBlock = child.type === 'html' && HOLDS_BLOCKS.includes(node.type)
    return isBlock ? { type: 'paragraph', children } : children
  })
}

const HOLDS_BLOCKS = ['root', 'blockquote', 'listItem']

const withBreaks = (text: string): Node[] =>
  text
    .split(/\r?\n/)
    .flatMap((value, index) => [...(index ? [{ type: 'break' }] : []), { type: 'text', value }])
