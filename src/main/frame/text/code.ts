/** Everything that can open or close code, the end of a line included. */
const EDGE = /`+|~+|\n/g

const isBlock = (open: string) => open.length >= 3

/** The backticks or tildes that hold code open after this edge; none outside of code. */
function codeAfter(edge: string, open: string): string {
  if (edge === '\n') return isBlock(open) ? open : ''
  if (!open) return edge.startsWith('~') && !isBlock(edge) ? '' : edge
  const fits = isBlock(open) ? edge.length >= open.length : edge.length === open.length
  return fits && edge[0] === open[0] ? '' : open
}

export interface Part {
  readonly text: string
  readonly isCode: boolean
}

/** A text in Markdown, cut where code begins and ends. */
export function splitAtCode(text: string): readonly Part[] {
  const parts: Part[] = []
  let open = ''
  let from = 0
  const cut = (to: number, isCode: boolean) => {
    if (to > from) parts.push({ text: text.slice(from, to), isCode })
    from = to
  }
  for (const { 0: edge, index } of text.matchAll(EDGE)) {
    const next = codeAfter(edge, open)
    if (!open && next) cut(index, false)
    // A single backtick without a second one on its line opens nothing.
    if (open && !next && edge !== '\n') cut(index + edge.length, true)
    open = next
  }
  cut(text.length, isBlock(open))
  return parts
}
