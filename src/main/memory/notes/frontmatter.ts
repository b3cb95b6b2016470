import { frontmatterLines, unquoted } from '../../artifacts/index.ts'

/** Reads the list in both of its forms, since people write notes too: in one line, or with a line for each tag. */
export function parseTagsFromFrontmatter(text: string): string[] {
  const lines = frontmatterLines(text)
  const start = lines.findIndex(line => /^tags\s*:/.test(line))
  if (start < 0) return []
  const inline = lines[start]?.replace(/^tags\s*:/, '').trim()
  if (inline)
    return inline
      .replace(/^\[|\]$/g, '')
      .split(',')
      .map(unquoted)
      .filter(Boolean)
  const items = lines.slice(start + 1).map(line => /^\s*-\s+(.*)$/.exec(line)?.[1])
  const end = items.indexOf(undefined)
  return items.slice(0, end < 0 ? undefined : end).map(item => unquoted(item ?? ''))
}

export function extractTitle(fileName: string, text: string): string {
  const [, original, task] = /^## (Original )?Task\n\n(.+)/m.exec(text) ?? []
  if (task) return `${original ? 'Correction: ' : ''}${task.slice(0, 80)}`
  return fileName.replace(/\.md$/, '').replaceAll('_', ' ')
}

export function previewOf(text: string): string {
  const body = text.replace(/^---[\s\S]*?---\n/, '').trim()
  return body.slice(0, 200).replace(/#+\s/g, '').trim()
}

/** What a note tells, in one line: neither the names of its parts nor other notes, nor the task, which is its title. */
export function toldIn(text: string): string {
  const body = text.replace(/^---\n[\s\S]*?\n---\n/, '').replace(/\n## Tags\n[\s\S]*$/, '')
  const told = /^## Summary\n([\s\S]*)/m.exec(body)?.[1] ?? body
  return told
    .replace(/^(?:#+ .*|- \((?:none extracted|no connections yet)\)|(?:- )?\[\[.*\]\])$/gm, '')
    .replace(/^- /gm, '')
    .replace(/\s+/g, ' ')
    .trim()
}

const FRAME =
  /^(?:## (?:(?:Original )?Task|Summary|Key Facts|Connections|Tags|Correction Type|Reason|Supersedes)|- \((?:none extracted|no connections yet)\))$/gm

/**
 * What a search looks at. What stands in every note says nothing about one: "key" would find them all. An id has "bad" or
 * "face" in it by chance.
 */
export const searchedIn = (text: string): string =>
  text
    .replace(/^---\n[\s\S]*?\n---\n/, head =>
      head.replace(/^(?:(?:taskId|processedBy|scope): .*|\w+:)/gm, ''),
    )
    .replace(FRAME, '')
