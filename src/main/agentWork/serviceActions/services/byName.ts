import { ExplainedError } from '../../../frame/errors/index.ts'
import { clip } from '../../../frame/text/index.ts'
import { findFiles, isOnlyShared } from '../../../services/connections/index.ts'
import type { Input } from '../action.ts'
import { idInFieldOrLink, textOfField, Unclear } from './operation.ts'

/** The fields that name a file, and the type that it then has. */
const FILES: Readonly<Record<string, string>> = {
  fileId: '',
  documentId: 'document',
  spreadsheetId: 'spreadsheet',
  presentationId: 'presentation',
  addParents: 'folder',
  parents: 'folder',
}

export const goesByName = (field: string): boolean => Object.hasOwn(FILES, field)

/** The fields with ids in place of the names of files, since people only know these. */
export async function withFileIds(token: string, input: Input): Promise<Input> {
  const ids: Record<string, string> = {}
  for (const field of Object.keys(input).filter(goesByName)) {
    const given = idInFieldOrLink(input, field)
    // “root” is Google's own name for the folder around all others.
    const isId =
      /^(root)?$/.test(given) || given !== textOfField(input, field) || /^(?=.*\d)[\w-]{19,}$/.test(given)
    ids[field] = isId ? given : await idOf(token, given, FILES[field])
  }
  return { ...input, ...ids }
}

async function idOf(token: string, name: string, type?: string): Promise<string> {
  const found = await findFiles(token, name, type)
  const same = found.filter(file => file.name.toLowerCase() === name.toLowerCase())
  const known = found.filter(file => !isOnlyShared(file))
  const own = same.filter(file => known.includes(file))
  // Whoever shares a file can call it as they like. That must not take the place of one that the user knows.
  const [file, ...others] = own.length > 0 ? own : same.length > 0 ? [...same, ...known] : found
  if (!file) {
    throw new ExplainedError(
      `There is no ${type || 'file'} “${name}” there. Check its name, or give its address.`,
    )
  }
  if (others.length === 0) return file.id
  const names = [file, ...others]
    .map(each => `“${each.name}”${isOnlyShared(each) ? ' (shared with you, not opened yet)' : ''}`)
    .join(', ')
  throw new Unclear(
    `“${name}” could be any of these: ${clip(names, 300)}. Give the address of the one you mean.`,
  )
}
