import { createWriteStream, existsSync, mkdirSync, utimesSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { Transform } from 'node:stream'
import { json } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { crc32 } from 'node:zlib'
import { type Entry, openPromise, type ZipFile } from 'yauzl'
import type { BackupManifest } from '../../../contract/index.ts'
import { ExplainedError, messageOf } from '../errors/index.ts'
import { firstBytes } from '../storage/firstBytes.ts'

export const MANIFEST = 'backup-manifest.json'
export const MARKER = 'duvevov-backup-v1'

/** Null for anything that isn't a backup. Nothing after the manifest is read. Fails for an archive that was cut off. */
export async function readManifest(archive: string): Promise<BackupManifest | null> {
  try {
    const zip = await openPromise(archive)
    try {
      for await (const entry of zip.eachEntry()) {
        if (entry.fileName !== MANIFEST) continue
        const manifest = (await json(await zip.openReadStreamPromise(entry))) as BackupManifest
        return manifest.schemaMarker === MARKER && manifest.fileCount >= 0 ? manifest : null
      }
    } finally {
      zip.close()
    }
  } catch (error) {
    console.warn(`[Backup] ${archive} can't be read as a backup:`, error)
    // Only errors of the system have the name of a call. All others come from the file's content.
    if ((error as NodeJS.ErrnoException).syscall) throw error
    if (beginsAsArchive(archive)) throw new ExplainedError('Damaged or incomplete: copy it again.')
  }
  return null
}

/**
 * Whether an unreadable file was meant as an archive: it begins as one, or with empty bytes, since a copy can have its
 * whole size before it has any content.
 */
function beginsAsArchive(path: string): boolean {
  const begin = firstBytes(path, 4).toString('latin1')
  return begin === 'PK\x03\x04' || begin.replaceAll('\0', '') === ''
}

/**
 * Unpacks all but the manifest, or `only` one file, into a folder, out of which no name leads. Compares the checksums of the files, which the
 * library doesn't. Answers their number.
 */
export async function unpackArchive(
  archive: string,
  folder: string,
  onFile = () => {},
  only?: string,
): Promise<number> {
  let zip: ZipFile | undefined
  let count = 0
  try {
    zip = await openPromise(archive)
    for await (const entry of zip.eachEntry()) {
      if (entry.fileName === MANIFEST || (only && entry.fileName !== only)) continue
      let path = join(folder, allowedHere(entry.fileName))
      if (entry.fileName.endsWith('/')) {
        mkdirSync(path, { recursive: true, mode: 0o700 })
        continue
      }
      // Two names can have become the same.
      while (existsSync(path)) path = join(dirname(path), `_${basename(path)}`)
      await unpackEntry(zip, entry, path)
      count++
      onFile()
    }
  } catch (error) {
    // Only errors of the system have the name of a call. All others come from a damaged archive.
    if ((error as NodeJS.ErrnoException).syscall) throw error
    throw new ExplainedError(`The archive is damaged (${messageOf(error)}). Try another backup.`)
  } finally {
    zip?.close()
  }
  return count
}

/** Windows refuses some signs in names, but not their wide forms: “Why？.md”. */
function allowedHere(name: string): string {
  if (process.platform !== 'win32') return name
  const toWide = (sign: string) => String.fromCharCode(sign.charCodeAt(0) + (sign < ' ' ? 0x2400 : 0xfee0))
  return name.replace(/[<>:"|?*\p{Cc}]/gu, toWide)
}

async function unpackEntry(zip: ZipFile, entry: Entry, path: string): Promise<void> {
  let sum = 0
  const check = new Transform({
    transform(piece: Buffer, _encoding, done) {
      sum = crc32(piece, sum)
      done(null, piece)
    },
  })
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  await pipeline(await zip.openReadStreamPromise(entry), check, createWriteStream(path, { mode: 0o600 }))
  if (sum !== entry.crc32) throw new Error(`checksum of ${entry.fileName}`)
  utimesSync(path, new Date(), entry.getLastModDate())
}
