import { createHash } from 'node:crypto'
import {
  createReadStream,
  createWriteStream,
  mkdirSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs'
import { join, relative, sep } from 'node:path'
import { type PassThrough, Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { crc32 } from 'node:zlib'
import { openPromise } from 'yauzl'
import { ZipFile } from 'yazl'
import type { BackupManifest } from '../../../contract/index.ts'
import { ExplainedError } from '../errors/index.ts'
import { patiently } from '../storage/patiently.ts'
import { copyDatabase } from '../storage/sqlite.ts'
import { readIfThere } from './mirror/files.ts'
import { counter, type Report } from './progress.ts'
import { MANIFEST, MARKER } from './readArchive.ts'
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

/** Packs a workspace that is in use. The archive takes its name only once it is on the disk as it was written. */
export async function writeArchive(order: ArchiveOrder, report: Report) {
  const { destination, draft } = order
  // Makes this folder and none around it. So it fails on a drive that can't be written, and doesn't make a folder in
  // the place of one that is gone.
  mkdirSync(draft, { mode: 0o700 })
  try {
    const archive = join(draft, 'archive.zip')
    const { manifest, checksum } = await pack(order, archive, report)
    report({ phase: 'verifying', current: 0, total: 1, message: 'Verifying archive integrity…' })
    await verify(archive, manifest.fileCount + 1, checksum)
    const archiveSizeBytes = statSync(archive).size
    patiently(() => renameSync(archive, destination))
    report({ phase: 'verifying', current: 1, total: 1, message: 'Archive verified.' })
    return { destPath: destination, archiveSizeBytes, manifest }
  } finally {
    patiently(() => rmSync(draft, { recursive: true, force: true }))
  }
}

/** Checks the archive by its checksum and its number of files. To unpack it would take as long as packing did. */
async function verify(archive: string, entries: number, checksum: number): Promise<void> {
  let found = 0
  for await (const piece of createReadStream(archive, { highWaterMark: MB })) found = crc32(piece, found)
  const zip = await openPromise(archive)
  zip.close()
  if (found !== checksum || zip.entryCount !== entries) {
    throw new ExplainedError(
      'The backup did not reach the disk whole. Try again, or save it to another drive.',
    )
  }
}

async function pack(order: ArchiveOrder, archive: string, report: Report) {
  report({ phase: 'scanning', current: 0, total: 0, message: 'Scanning workspace…' })
  const database = join(order.draft, 'database')
  copyDatabase(join(order.root, DATABASE_FILE), database)
  for (let tries = 1; ; tries++) {
    const files = collect(order, database)
    const manifest = describe(order, files)
    try {
      return { manifest, checksum: await write(files, manifest, archive, report) }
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

/** Answers the checksum of the whole archive. */
async function write(
  files: readonly Packed[],
  manifest: BackupManifest,
  archive: string,
  report: Report,
): Promise<number> {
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
  for (const { path, source, mtimeMs, content } of files) {
    // Files are packed one after the other, also those in memory. Thousands at once would take hundreds of megabytes.
    zip.addReadStreamLazy(path, { ...known, mtime: new Date(mtimeMs) }, answer => {
      const stream = content ? Readable.from([content]) : createReadStream(source)
      stream.on('error', fail).on('data', (piece: Buffer) => count(piece.length))
      answer(null, stream)
    })
  }
  zip.end()
  let checksum = 0
  async function* summed(pieces: AsyncIterable<Buffer>) {
    for await (const piece of pieces) {
      checksum = crc32(piece, checksum)
      yield piece
    }
  }
  await pipeline(packed, summed, createWriteStream(archive, { flush: true, mode: 0o600 }))
  return checksum
}
