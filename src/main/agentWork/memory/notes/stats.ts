/*
 * Counts notes by file name in the vault, staging and archive folders, and adds up file sizes in
 * pieces so that other work gets its turn.
 */
import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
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

/** How many notes are measured before others are answered. */
const PIECE = 500

/**
 * The archive is counted, but its bytes aren't part of the total.
 */
export async function getMemoryStats(): Promise<MemoryStats> {
  ensureMemoryDirs()
  return {
    ...NO_STATS,
    vaultCount: countNotes(VAULT_DIR),
    stagingCount: countNotes(STAGING_DIR),
    archiveCount: countNotes(ARCHIVE_DIR),
    totalBytes: (await bytesIn(VAULT_DIR)) + (await bytesIn(STAGING_DIR)),
  }
}

const countNotes = (folder: string) => readdirSync(folder).filter(name => /\.(md|json)$/.test(name)).length

async function bytesIn(folder: string): Promise<number> {
  let bytes = 0
  for (const [index, name] of readdirSync(folder).entries()) {
    bytes += sizeOf(join(folder, name))
    // The first pause comes after index 499, so a smaller folder is measured in one go.
    if (index % PIECE === PIECE - 1) await setImmediate()
  }
  return bytes
}

function sizeOf(path: string): number {
  try {
    return statSync(path).size
  } catch {
    // During a pause a listed file can be archived or deleted; it then adds nothing.
    return 0
  }
}
