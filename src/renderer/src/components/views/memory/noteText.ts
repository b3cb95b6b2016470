const FILLERS = ['\n## Key Facts\n\n- (none extracted)\n', '\n## Connections\n\n- (no connections yet)\n']
const TASK = '## Task\n\n'
const SUMMARY = '\n\n## Summary\n\n'

/** A note's file as a person reads it: without its front matter, and without what only fills a place. */
export function readableNote(file: string): { readonly text: string; readonly superseded: boolean } {
  const [head = ''] = /^---\n[\s\S]*?\n---\n/.exec(file) ?? []
  const text = FILLERS.reduce((left, filler) => left.replace(filler, ''), file.slice(head.length))
  const body = text.replace(/\n## Tags\n\n[^\n]*$/, '').trim()
  return { text: withoutEcho(body), superseded: /^superseded: true$/m.test(head) }
}

interface Links {
  readonly caption: string
  /** What stands in their double brackets. */
  readonly links: readonly string[]
}

/** Takes the parts that only lead to other notes out of a note's text. */
export function withoutLinks(text: string): { readonly text: string; readonly parts: readonly Links[] } {
  const parts: Links[] = []
  const left = text.replace(LINKS, (_, caption: string, lines: string) => {
    parts.push({ caption, links: [...lines.matchAll(/\[\[(.+)\]\]/g)].map(([, link = '']) => link) })
    return ''
  })
  return { text: left.trim(), parts }
}

const LINKS = /^## (Connections|Supersedes)\n\n((?:(?:- )?\[\[.+\]\](?:\n|$))+)/gm

/** What the user wrote down stands in the file twice, as the task and as its summary. */
function withoutEcho(text: string): string {
  const length = (text.length - TASK.length - SUMMARY.length) / 2
  const written = text.slice(TASK.length, TASK.length + length)
  return text === TASK + written + SUMMARY + written ? written : text
}

/** The text under a title that is its own first line. */
export const belowTitle = (text: string, title: string): string =>
  text.startsWith(`${title}\n`) ? text.slice(title.length).trim() : text
