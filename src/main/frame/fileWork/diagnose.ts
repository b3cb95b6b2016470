/*
 * Runs a fixed series of checks on a workspace folder and returns one labelled result for each,
 * together with the number and size of the deleted artifacts. A check gets the root and either
 * returns a result or throws, and `diagnose` turns a throw into a failed result, so that one
 * broken part doesn't hide the others. Checks that need the database borrow a read-only connection
 * from `read`. The deleted artifacts are counted outside that guard, so an error there reaches the
 * caller.
 */
import { accessSync, constants, existsSync, readdirSync, statfsSync, statSync } from 'node:fs'
import { basename, join, win32 } from 'node:path'
import type { DiagnosticResult, DiagnosticsReport } from '../../../contract/index.ts'
import { messageOf } from '../errors/index.ts'
import { type Database, openDatabase } from '../storage/sqlite.ts'
import { DATABASE_FILE, listFiles } from './tree.ts'

const REQUIRED = ['workspace', 'config', 'workspace/artifacts', 'memory/vault']
const ARTIFACTS = 'workspace/artifacts'
const DELETED = 'workspace/deleted-artifacts'
const LEAST_FREE_MB = 200
const MB = 1_048_576
const MOST_NAMED = 3

type Check = (root: string) => Omit<DiagnosticResult, 'label'>

/**
 * The results come in this order. Function declarations are hoisted, so the checks can be listed
 * before they are defined; as `const` functions they would not be initialised yet.
 */
const CHECKS: readonly (readonly [label: string, check: Check])[] = [
  ['Workspace permissions', checkPermissions],
  ['Directory structure', checkRequiredDirs],
  ['Database integrity', checkIntegrity],
  ['Artifact integrity', checkArtifacts],
  ['Disk space', checkDiskSpace],
]

const ok = (detail: string) => ({ ok: true, detail, severity: 'ok' }) as const
const failed = (detail: string) => ({ ok: false, detail, severity: 'error' }) as const

/** Looks whether a workspace is sound, and changes nothing in it. */
export function diagnose(root: string): DiagnosticsReport {
  const ranAt = new Date().toISOString()
  const results = CHECKS.map(([label, check]) => {
    try {
      return { label, ...check(root) }
    } catch (error) {
      return { label, ...failed(messageOf(error)) }
    }
  })
  return { ranAt, results, deletedArtifacts: countDeleted(join(root, DELETED)) }
}

function checkPermissions(root: string) {
  accessSync(root, constants.R_OK | constants.W_OK)
  return ok(`${root} — readable & writable.`)
}

function checkRequiredDirs(root: string) {
  const missing = REQUIRED.filter(folder => !existsSync(join(root, folder)))
  return missing.length > 0
    ? failed(`Missing: ${missing.join(', ')}`)
    : ok('All required directories present.')
}

function checkIntegrity(root: string) {
  return read(root, database => {
    const result = database.get<{ integrity_check: string }>('PRAGMA integrity_check')?.integrity_check
    return result === 'ok' ? ok('PRAGMA integrity_check passed.') : failed(`integrity_check: ${result}`)
  })
}

function checkArtifacts(root: string): ReturnType<Check> {
  const folder = join(root, ARTIFACTS)
  if (!existsSync(folder)) return ok('No artifacts directory — nothing to check.')
  const known = read(root, database =>
    database.all<{ path: string }>('SELECT artifact_path AS path FROM tasks WHERE artifact_path IS NOT NULL'),
  )
  // By name, since users sort their results into folders.
  const referenced = new Set(known.map(({ path }) => win32.basename(path)))
  // The listed paths use `/` and are rebuilt for the system at hand. Files ending in `.json` count
  // neither as artifacts nor as orphans.
  const artifacts = listFiles(folder)
    .map(({ path }) => join(folder, ...path.split('/')))
    .filter(path => !path.endsWith('.json'))
  // `win32.basename` splits at either slash, so a stored `a\b.txt` and a stored `a/b.txt` both
  // cover a file `b.txt`, in whatever folder it lies now.
  const orphans = artifacts.map(path => basename(path)).filter(name => !referenced.has(name))
  if (orphans.length === 0) return ok(`${artifacts.length} artifact(s) — all referenced in DB.`)
  const names = orphans.slice(0, MOST_NAMED).join(', ') + (orphans.length > MOST_NAMED ? '…' : '')
  const detail = `${orphans.length} orphaned file(s) found (on disk, no DB record): ${names}`
  return { ok: true, detail, severity: 'warn' }
}

function checkDiskSpace(root: string): ReturnType<Check> {
  const { bavail, bsize } = statfsSync(root)
  // Blocks times bytes per block, in MB: 51,200 free blocks of 4,096 bytes make exactly 200, which
  // still passes and is shown as 0.2GB.
  const free = (bavail * bsize) / MB
  if (free >= LEAST_FREE_MB) return ok(`${(free / 1024).toFixed(1)}GB available.`)
  const detail = `Only ${Math.round(free)}MB available — backups may fail.`
  return { ok: false, detail, severity: 'warn' }
}

/**
 * The connection is closed even if `ask` throws. What `ask` returns must not need the database any
 * more, as it is closed before the caller gets the value.
 */
function read<T>(root: string, ask: (database: Database) => T): T {
  const database = openDatabase(join(root, DATABASE_FILE), { readOnly: true })
  try {
    return ask(database)
  } finally {
    database.close()
  }
}

function countDeleted(folder: string): DiagnosticsReport['deletedArtifacts'] {
  const names = existsSync(folder) ? readdirSync(folder).filter(name => !name.endsWith('.json')) : []
  // A file that vanishes after the folder was read still counts, with 0 bytes.
  const sizes = names.map(name => statSync(join(folder, name), { throwIfNoEntry: false })?.size ?? 0)
  return { count: names.length, bytes: sizes.reduce((total, size) => total + size, 0) }
}
