import { normalizeLineEndings } from '../../frame/storage/index.ts'
import { readAgentFileIfThere } from './files.ts'
import { SKILLS_SECTION, scaffoldHeaderPrefix, scaffoldTemplateFor } from './templates.ts'

/** What a file says beyond the template that it began with; empty when there is nothing, or no file. */
export function contentBeyondScaffold(agentId: string, filename: string): string {
  const text = readAgentFileIfThere(agentId, filename)
  // The name in the file, since the agent's own can have changed after the file was made.
  const name = extractScaffoldName(text, filename)
  const scaffold = name === null ? null : scaffoldTemplateFor(filename, name)
  if (scaffold === null) return text.trim()
  if (normalizeLineEndings(text).trim() === scaffold.trim()) return ''
  const own = text.slice(scaffoldPrefixLength(text, scaffold) ?? 0).trim()
  return own === SKILLS_SECTION ? '' : own
}

export function extractScaffoldName(text: string, filename: string): string | null {
  const prefix = scaffoldHeaderPrefix(filename)
  const heading = text.trimStart()
  if (prefix === null || !heading.startsWith(prefix)) return null
  return heading.slice(prefix.length).split(/[\r\n]/, 1)[0] ?? ''
}

/** How much of the text the scaffold covers, whatever its line ends; null when the text begins otherwise. */
export function scaffoldPrefixLength(text: string, scaffold: string): number | null {
  let at = 0
  for (const expected of scaffold) {
    const length = expected === '\n' ? lineEndLength(text, at) : expected.length
    if (length === 0 || (expected !== '\n' && !text.startsWith(expected, at))) return null
    at += length
  }
  return at
}

function lineEndLength(text: string, at: number): number {
  if (text.startsWith('\r\n', at)) return 2
  return text[at] === '\r' || text[at] === '\n' ? 1 : 0
}
