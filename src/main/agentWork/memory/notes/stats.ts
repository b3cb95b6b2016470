import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { MemoryStats } from '../../../../contract/index.ts'
import { ARCHIVE_DIR, ensureMemoryDirs, MEMORY_DIR, STAGING_DIR, VAULT_DIR } from './folders.ts'

export const NO_STATS: MemoryStats = {
  vaultCount: 0,
  stagingCount: 0,
  archiveCount: 0,
  totalBytes: 0,
  vaultDir: VAULT_DIR,
  memoryDir: MEMORY_DIR,
}

export function getMemoryStats(): MemoryStats {
  ensureMemoryDirs()
  return {
    ...NO_STATS,
    vaultCount: countNotes(VAULT_DIR),
    stagingCount: countNotes(STAGING_DIR),
    archiveCount: countNotes(ARCHIVE_DIR),
    totalBytes: bytesIn(VAULT_DIR) + bytesIn(STAGING_DIR),
  }
}

const countNotes = (folder: string) => readdirSync(folder).filter(name => /\.(md|json)$/.test(name)).length

function bytesIn(folder: string): number {
  const sizes = readdirSync(folder).map(name => sizeOf(join(folder, name)))
  return sizes.reduce((sum, size) => sum + size, 0)
}

function sizeOf(path: string): number {
  try {
    return statSync(path).size
  } catch {
    return 0
  }
}
