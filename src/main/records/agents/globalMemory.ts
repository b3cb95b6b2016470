import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile, WORKSPACE_PATH } from '../../frame/storage/index.ts'
import { markVaultDirty } from './vaultFlag.ts'

/** What the memory manager has gathered from all agents. */
export const GLOBAL_MEMORY_PATH = join(WORKSPACE_PATH, 'system', 'memory-manager', 'GlobalMemory.md')

export function readGlobalMemory(): string {
  return existsSync(GLOBAL_MEMORY_PATH) ? readFileSync(GLOBAL_MEMORY_PATH, 'utf8') : ''
}

export function writeGlobalMemory(content: string): void {
  replaceFile(GLOBAL_MEMORY_PATH, content)
  markVaultDirty()
}
