import { join } from 'node:path'
import { ExplainedError } from '../../frame/errors/index.ts'
import { isPlainName, WORKSPACE_PATH } from '../../frame/storage/index.ts'

export function agentFolderPath(agentId: string): string {
  if (!isPlainName(agentId)) throw new ExplainedError(`Invalid agentId: ${agentId}`)
  return join(WORKSPACE_PATH, 'agents', agentId)
}

export function agentFilePath(agentId: string, filename: string): string {
  const folder = agentFolderPath(agentId)
  if (!isPlainName(filename)) {
    throw new ExplainedError(`Invalid filename: "${filename}" — path components not allowed`)
  }
  return join(folder, filename)
}

/** Whether two names can mean one file, as they do in any letter case on macOS and Windows. */
export function isSameFileName(one: string, other: string): boolean {
  return folded(one) === folded(other)
}

const folded = (name: string) => name.normalize('NFKC').toLowerCase()
