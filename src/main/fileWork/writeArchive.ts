import { createHash } from 'node:crypto'
import {
  createReadStream,
  createWriteStream,
  mkdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs'
import { join, relative, sep } from 'node:path'
import type { PassThrough } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { ZipFile } from 'yazl'
import type { BackupManifest } from '../../contract/index.ts'
import { copyDatabase } from '../storage/sqlite.ts'
import { counter, type Report } from './progress.ts'
import { MANIFEST, MARKER, readArchive } from './readArchive.ts'
import { DATABASE_FILE, listFiles, OWN_TO_PLACE, type TreeFile, totalSize } from './tree.ts'

const LOGS = 'workspace/logs'
const MB = 1_048_576
const inMb = (bytes: number) => `${(bytes / MB).toFixed(1)}MB`

/**
 * Agents move and delete small files while larger ones are packed. So the small ones are read at once, as far as there
 * is memory for them.
 */
const SMALL = MB
const MOST_AT_ONCE = 128 * MB

/** How often the files are listed anew because a larger one has gone meanwhile. */
const TRIES = 3

export interface ArchiveOrder {
  readonly root: string
  readonly destination: string
  /** A folder for what isn't finished yet, on the destination's own drive. */
  readonly draft: string
  readonly appVersion: string
}

interface Packed extends TreeFile {
  readonly source: string
  readonly content?: Buffer
}

/** Packs a workspace that is in use. The archive takes its name only once all of it could be read back. */
export async function writeArchive(order: ArchiveOrder, report: Report) {
  const { destination, draft } = order
  mkdirSync(draft, { recursive: true })
  try {
    const archive = join(draft, 'archive.zip')
    const manifest = await pack(order, archive, report)
    report({ phase: 'verifying', current: 0, total: 1, message: 'Verifying archive integrity…' })
    await readArchive(archive)
    const archiveSizeBytes = statSync(archive).size
    renameSync(archive, destination)
    report({ phase: 'verifying', current: 1, total: 1, message: 'Archive verified.' })
    return { destPath: destination, archiveSizeBytes, manifest }
  } finally {
    rmSync(draft, { recursive: true, force: true })
  }
}

async function pack(order: ArchiveOrder, archive: string, report: Report): Promise<BackupManifest> {
  report({ phase: 'scanning', current: 0, total: 0, message: 'Scanning workspace…' })
  const database = join(order.draft, 'database')
  await copyDatabase(join(order.root, DATABASE_FILE), database)
  for (let tries = 1; ; tries++) {
    const files = collect(order, database)
    const manifest = describe(order, files)
    try {
      await write(files, manifest, archive, report)
      return manifest
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT' || tries === TRIES) throw error
    }
  }
}

function collect({ root, draft }: ArchiveOrder, database: string): Packed[] {
  // Saved inside the workspace, the archive would be packed into itself.
  const own = relative(realpathSync(root), realpathSync(draft)).replaceAll(sep, '/')
  let room = MOST_AT_ONCE
  return listFiles(root, [...OWN_TO_PLACE, LOGS, MANIFEST, own]).flatMap(file => {
    if (file.path === DATABASE_FILE) return { ...file, source: database, size: statSync(database).size }
    const source = join(root, file.path)
    if (file.size > Math.min(SMALL, room)) return { ...file, source }
    const content = readIfThere(source)
    if (!content) return []
    room -= content.length
    return { ...file, source, content, size: content.length }
  })
}

function readIfThere(path: string): Buffer | undefined {
  try {
    return readFileSync(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
  }
}

function describe({ root, appVersion }: ArchiveOrder, files: readonly Packed[]): BackupManifest {
  const digest = createHash('sha256')
  for (const { path, size } of files) digest.update(`${join(root, path).replaceAll('\\', '/')}:${size}`)
  return {
    appVersion,
    schemaMarker: MARKER,
    originalWorkspacePath: root,
    timestamp: new Date().toISOString(),
    fileCount: files.length,
    totalUncompressedBytes: totalSize(files),
    checksum: digest.digest('hex'),
  }
}

function write(
  files: readonly Packed[],
  manifest: BackupManifest,
  archive: string,
  report: Report,
): Promise<void> {
  const zip = new ZipFile()
  const packed = zip.outputStream as PassThrough
  const fail = (error: Error) => void packed.destroy(error)
  zip.on('error', fail)
  const total = manifest.totalUncompressedBytes
  const count = counter(report, 'archiving', total, current => {
    const percent = Math.round((current / total) * 100)
    return `Archiving… ${inMb(current)} / ${inMb(total)} (${percent}%)`
  })
  const known = { compressionLevel: 6, mode: 0o100600 }
  zip.addBuffer(Buffer.from(JSON.stringify(manifest, null, 2)), MANIFEST, known)
  for (const { path, source, size, mtimeMs, content } of files) {
    const options = { ...known, mtime: new Date(mtimeMs) }
    if (content) {
      zip.addBuffer(content, path, options)
      count(size)
    } else {
      zip.addReadStreamLazy(path, options, answer => {
        const stream = createReadStream(source)
        stream.on('error', fail).on('data', piece => count(piece.length))
        answer(null, stream)
      })
    }
  }
  zip.end()
  return pipeline(packed, createWriteStream(archive, { flush: true }))
}
