import { appendFileSync, existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { FILE_CHANGED, NO_SUCH_FILE } from '../../../contract/agents.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { normalizeLineEndings, patiently, replaceFile } from '../../frame/storage/index.ts'
import { agentFilePath, agentFolderPath, isSameFileName } from './folder.ts'
import { PROTECTED_FILES } from './templates.ts'
import { markVaultDirty } from './vaultFlag.ts'

export class AgentFileChangedError extends ExplainedError {
  override readonly name = 'AgentFileChangedError'

  constructor(detail: string) {
    super(`${FILE_CHANGED}: ${detail}`)
  }
}

export function readAgentFile(agentId: string, filename: string): string {
  const text = readText(agentFilePath(agentId, filename))
  if (text === null) throw notFound(filename)
  return text
}

/** As `readAgentFile`, but empty if the file can't be read. */
export function readAgentFileIfThere(agentId: string, filename: string): string {
  try {
    return readAgentFile(agentId, filename)
  } catch {
    return ''
  }
}

/**
 * Writes a file. `expectedBaseline` is the text from which the change was made, or null for no file. If the file holds
 * something else by now, this fails: users edit these files in other programs, too.
 */
export function writeAgentFile(
  agentId: string,
  filename: string,
  content: string,
  expectedBaseline?: string | null,
): void {
  const path = agentFilePath(agentId, filename)
  replaceFile(path, withLineEndsOf(path, content), () => {
    if (expectedBaseline === undefined || isSameText(readText(path), expectedBaseline)) return
    throw new AgentFileChangedError(
      `"${filename}" changed on disk since it was opened — refusing to overwrite it.`,
    )
  })
  markVaultDirty()
}

/** Adds an entry at the end of a file, after a blank line. */
export function appendToAgentFile(agentId: string, filename: string, entry: string): void {
  const path = agentFilePath(agentId, filename)
  appendFileSync(path, withLineEndsOf(path, existsSync(path) ? `\n${entry}\n` : `${entry}\n`))
  markVaultDirty()
}

export function deleteAgentFile(agentId: string, filename: string): void {
  const path = agentFilePath(agentId, filename)
  if (PROTECTED_FILES.some(name => isSameFileName(name, filename))) {
    throw new ExplainedError(
      `Cannot delete protected file: ${filename}. The five default agent files cannot be deleted.`,
    )
  }
  if (!existsSync(path)) throw notFound(filename)
  patiently(() => rmSync(path))
  markVaultDirty()
}

export function listAgentFiles(agentId: string): string[] {
  const folder = agentFolderPath(agentId)
  return existsSync(folder) ? readdirSync(folder).filter(name => name.endsWith('.md')) : []
}

const isSameText = (one: string | null, other: string | null) =>
  (one && normalizeLineEndings(one)) === (other && normalizeLineEndings(other))

/** A file with line ends of Windows keeps them, or other programs would show every line as changed. */
function withLineEndsOf(path: string, text: string): string {
  const isFromWindows = /^[^\n]*\r\n/.test(readText(path) ?? '')
  return isFromWindows ? normalizeLineEndings(text).replaceAll('\n', '\r\n') : text
}

const notFound = (filename: string) => new ExplainedError(`${NO_SUCH_FILE}: ${filename}`)

const readText = (path: string) => (existsSync(path) ? readFileSync(path, 'utf8') : null)
