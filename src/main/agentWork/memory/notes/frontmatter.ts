import { firstPart } from '../../../frame/text/index.ts'
import { frontmatterLines, unquotedValue } from '../../../records/artifacts/index.ts'

/** A note's tags. People write notes too, so the list can stand in one line or have a line for each tag. */
export function parseTagsFromFrontmatter(text: string): string[] {
  const lines = frontmatterLines(text)
  const start = lines.findIndex(line => /^tags\s*:/.test(line))
  if (start < 0) return []
  const inline = lines[start]?.replace(/^tags\s*:/, '').trim()
  if (inline)
    return inline
      .replace(/^\[|\]$/g, '')
      .split(',')
      .map(unquotedValue)
      .filter(Boolean)
  const items = lines.slice(start + 1).map(line => /^\s*-\s+(.*)$/.exec(line)?.[1])
  const end = items.indexOf(undefined)
  return items.slice(0, end < 0 ? undefined : end).map(item => unquotedValue(item ?? ''))
}

export function extractTitle(fileName: string, text: string): string {
  const [, original, task] = /^## (Original )?Task\n\n(.+)/m.exec(text) ?? []
  if (task) return `${original ? 'Correction: ' : ''}${firstPart(task, 80)}`
  return fileName.replace(/\.md$/, '').replaceAll('_', ' ')
}

export function previewOf(text: string): string {
  const body = text.replace(/^---[\s\S]*?---\n/, '').trim()
  return body.slice(0, 200).replace(/#+\s/g, '').trim()
}

/**
 * What a note tells, in one line. Headings, links to other notes and the task are left out; the task is the note's
 * title.
 */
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
 * The part of a note that is searched. Words that every note has are left out, or "key" would find them all. So are
 * ids, which contain "bad" or "face" by chance.
 */
export const searchedIn = (text: string): string =>
  text
    .replace(/^---\n[\s\S]*?\n---\n/, head =>
      head.replace(/^(?:(?:taskId|processedBy|scope): .*|\w+:)/gm, ''),
    )
    .replace(FRAME, '')
