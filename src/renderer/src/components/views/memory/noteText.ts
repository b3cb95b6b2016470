const FILLERS = ['\n## Key Facts\n\n- (none extracted)\n', '\n## Connections\n\n- (no connections yet)\n']
const TASK = '## Task\n\n'
const SUMMARY = '\n\n## Summary\n\n'

/** The text of a note's file for people, without its head and without texts that only fill an empty place. */
export function readableNote(file: string): { readonly text: string; readonly superseded: boolean } {
  const [head = ''] = /^---\n[\s\S]*?\n---\n/.exec(file) ?? []
  const text = FILLERS.reduce((left, filler) => left.replace(filler, ''), file.slice(head.length))
  const body = text.replace(/\n## Tags\n\n[^\n]*$/, '').trim()
  return { text: withoutEcho(body), superseded: /^superseded: true$/m.test(head) }
}

interface Links {
  readonly caption: string
  /** The names between double brackets. */
  readonly links: readonly string[]
}

/** Separates a note's text from the parts that only contain links to other notes. */
export function withoutLinks(text: string): { readonly text: string; readonly parts: readonly Links[] } {
  const parts: Links[] = []
  const left = text.replace(LINKS, (_, caption: string, lines: string) => {
    parts.push({ caption, links: [...lines.matchAll(/\[\[(.+)\]\]/g)].map(([, link = '']) => link) })
    return ''
  })
  return { text: left.trim(), parts }
}

const LINKS = /^## (Connections|Supersedes)\n\n((?:(?:- )?\[\[.+\]\](?:\n|$))+)/gm

/** A note of the user has the same text twice in its file, as the task and as its summary. This leaves one of them. */
function withoutEcho(text: string): string {
  const length = (text.length - TASK.length - SUMMARY.length) / 2
  const written = text.slice(TASK.length, TASK.length + length)
  return text === TASK + written + SUMMARY + written ? written : text
}

/** A note's text without its first line, if that is also the title. */
export const belowTitle = (text: string, title: string): string =>
  text.startsWith(`${title}\n`) ? text.slice(title.length).trim() : text
