/*
 * Tests that a workspace survives the way into a ZIP archive and out again, and that damaged,
 * foreign or harmful archives are refused. Each test has a temporary folder of its own, and the
 * helpers take paths relative to it. `fill` makes a workspace, `archiveOf` packs it, and `zip`
 * builds archives with contents chosen by the test. The work itself goes through `workOnFiles`,
 * except where file names are tested for two platforms.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, sep } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { buffer } from 'node:stream/consumers'
import { PNG } from 'pngjs'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ZipFile } from 'yazl'
import { workOnFiles } from './index.ts'
import { unpackArchive } from './readArchive.ts'

let home: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'duvevov-archive-'))
})
afterEach(() => rmSync(home, { recursive: true }))

const inHome = (path: string) => join(home, path)
const write = (path: string, content: string | Uint8Array) => {
  mkdirSync(dirname(inHome(path)), { recursive: true })
  writeFileSync(inHome(path), content)
}
/**
 * The sorted paths of the files below a folder, with the same separator on each system. Folders
 * and links don't appear.
 */
const files = (folder: string) =>
  readdirSync(inHome(folder), { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(entry =>
      join(entry.parentPath, entry.name)
        .slice(inHome(folder).length + 1)
        .replaceAll(sep, '/'),
    )
    .sort()

/** A workspace whose newest changes lie only in the log beside its database. */
function fill(root: string): DatabaseSync {
  mkdirSync(inHome(`${root}/workspace`), { recursive: true })
  const database = new DatabaseSync(inHome(`${root}/workspace/duvevov.db`))
  // The connection is handed back open, because closing the last one makes SQLite move the log
  // into the database file. Tests that don't need the log close it at once.
  database.exec('PRAGMA journal_mode = WAL; CREATE TABLE t (x); INSERT INTO t VALUES (1)')
  write(`${root}/memory/vault/ä note.md`, 'text')
  write(`${root}/film.mp4`, Buffer.alloc(3_000_000, 'film'))
  return database
}

const archiveOf = (root: string, destination: string) =>
  workOnFiles('writeArchive', {
    root: inHome(root),
    destination: inHome(destination),
    draft: inHome(`${destination}.part`),
    appVersion: '1.0.0',
  })

test('an archive holds a workspace that is in use, without what belongs to its place', async () => {
  const database = fill('root')
  write('root/workspace/logs/app.log', '')
  write('root/.arrival/move.json', '')
  write('root/backup-manifest.json', 'of an earlier restore')
  // Following this link would lead round in a circle, and the next one leads nowhere. Neither may
  // stop the work or appear in the archive.
  symlinkSync(inHome('root'), inHome('root/memory/around'))
  symlinkSync(inHome('nowhere'), inHome('root/memory/broken'))
  const expected = ['film.mp4', 'memory/vault/ä note.md', 'workspace/duvevov.db']

  // Into the workspace itself, and over an earlier one.
  write('root/saved.zip', 'earlier')
  // The earlier saved.zip is a file of the workspace like others, so it makes four with the three
  // expected ones. The draft, which also lies in the workspace, isn't counted.
  const { manifest, archiveSizeBytes } = await archiveOf('root', 'root/saved.zip')
  expect(manifest).toMatchObject({ fileCount: 4, schemaMarker: 'duvevov-backup-v1', appVersion: '1.0.0' })
  const bytes = readFileSync(inHome('root/saved.zip'))
  expect(archiveSizeBytes).toBe(bytes.length)
  // The record that ends a ZIP file is 22 bytes long if it has no comment. Its signature at this
  // place shows that nothing follows it.
  expect(bytes.readUInt32LE(bytes.length - 22)).toBe(0x06054b50)
  expect(existsSync(inHome('root/saved.zip.part'))).toBe(false)
  // Only the owner may read the archive. Windows doesn't have these permission bits.
  if (process.platform !== 'win32') expect(statSync(inHome('root/saved.zip')).mode & 0o777).toBe(0o600)

  const archive = inHome('root/saved.zip')
  expect(await workOnFiles('readManifest', archive)).toEqual(manifest)
  await workOnFiles('unpackBackup', { archive, folder: inHome('new'), fileCount: 4 })
  expect(files('new')).toEqual([...expected.slice(0, 2), 'saved.zip', ...expected.slice(2)])
  // The row was only in the log, and no log file was unpacked, so the database in the archive must
  // have taken it in.
  const copy = new DatabaseSync(inHome('new/workspace/duvevov.db'))
  expect(copy.prepare('SELECT x FROM t').all()).toEqual([{ x: 1 }])
  copy.close()
  database.close()
})

test.skipIf(process.platform !== 'linux')(
  'a file whose name can’t be read is named, and not left out',
  async () => {
    fill('root').close()
    // The byte 0xfc alone isn't valid UTF-8 and is read as U+FFFD, a name under which the file
    // can't be opened again. The path has to be a buffer, since a string would be written as valid
    // UTF-8.
    writeFileSync(
      Buffer.concat([Buffer.from(inHome('root/memory/Jahres')), Buffer.from([0xfc])]),
      'only here',
    )
    const named = `The name of ${inHome('root/memory/Jahres')}\uFFFD has a letter`
    await expect(archiveOf('root', 'saved.zip')).rejects.toThrow(named)
    const order = { from: inHome('root'), to: inHome('moved') }
    await expect(workOnFiles('copyWorkspace', order)).rejects.toThrow(named)
  },
)

/** Writes entries under names that the library would refuse. */
async function zip(entries: Readonly<Record<string, string>>): Promise<void> {
  const archive = new ZipFile()
  const names = Object.entries(entries).map(([name, content], index) => {
    const plain = String(index).padEnd(Buffer.byteLength(name), 'x')
    // Without compression the content can be found in the bytes, which the test of a damaged
    // archive relies on.
    archive.addBuffer(Buffer.from(content), plain, { compress: false })
    return [plain, name] as const
  })
  archive.end()
  // Latin-1 turns each byte into one character and back without loss. Each name is replaced
  // everywhere, since a ZIP file has it both at the entry and in the directory at its end.
  let bytes = (await buffer(archive.outputStream)).toString('latin1')
  for (const [plain, name] of names) bytes = bytes.replaceAll(plain, name)
  write('other.zip', Buffer.from(bytes, 'latin1'))
}

const MANIFEST = JSON.stringify({ schemaMarker: 'duvevov-backup-v1', fileCount: 1 })

test.each([
  ['../out.md', 'The archive is damaged (invalid relative path'],
  ['/out.md', 'absolute path'],
  ['C:out.md', 'absolute path'],
  ['memory/../../out.md', 'invalid relative path'],
])('an entry called %s is not unpacked', async (name, reason) => {
  await zip({ 'backup-manifest.json': MANIFEST, [name]: 'outside' })
  const order = { archive: inHome('other.zip'), folder: inHome('deep/new'), fileCount: 1 }
  await expect(workOnFiles('unpackBackup', order)).rejects.toThrow(reason)
  // Nothing was written outside, and the target folder isn't left behind either.
  expect(readdirSync(home)).toEqual(['other.zip'])
})

test('on Windows, each file of a Mac gets a name that is allowed there', async () => {
  // On the left the name in the archive, on the right the one on Windows. `Why?.md` would take the
  // name of another entry, which therefore gets an underscore. Each file contains its original
  // name, so a mix-up or an overwritten file shows.
  const names = {
    '10': '10',
    '10:30.md': '10：30.md',
    'Icon\r': 'Icon␍',
    'Q1: sales/1:2.md': 'Q1： sales/1：2.md',
    'Q1: sales/1_2.md': 'Q1： sales/1_2.md',
    'Why?.md': 'Why？.md',
    'Why？.md': '_Why？.md',
  }
  const archive = new ZipFile()
  for (const name of Object.keys(names)) archive.addBuffer(Buffer.from(name), name)
  archive.end()
  write('mac.zip', await buffer(archive.outputStream))
  for (const platform of ['linux', 'win32']) {
    // Only the platform is replaced; everything else comes from the real process object. It is put
    // back even if unpacking fails.
    vi.stubGlobal('process', Object.create(process, { platform: { value: platform } }))
    await unpackArchive(inHome('mac.zip'), inHome(platform)).finally(vi.unstubAllGlobals)
  }
  const texts = (folder: string) =>
    files(folder).map(name => [name, readFileSync(inHome(`${folder}/${name}`), 'utf8')])
  expect(Object.fromEntries(texts('win32'))).toEqual(
    Object.fromEntries(Object.entries(names).map(([name, allowed]) => [allowed, name])),
  )
  expect(files('linux')).toEqual(Object.keys(names))
})

test('a damaged archive, one that lacks files and one without a database are told apart from a sound one', async () => {
  fill('root').close()
  await archiveOf('root', 'saved.zip')
  // The folder is named after the archive and the count, so that no attempt finds the files of
  // another.
  const unpack = (archive: string, fileCount = 3) =>
    workOnFiles('unpackBackup', {
      archive: inHome(archive),
      folder: inHome(`new ${archive} ${fileCount}`),
      fileCount,
    })

  const bytes = readFileSync(inHome('saved.zip'))
  await zip({ 'memory/a.md': 'one text', 'memory/b.md': 'other' })
  // The new text is as long as the old one, so only the checksum can tell that it was changed.
  const damaged = readFileSync(inHome('other.zip')).toString('latin1').replace('one text', 'one test')
  write('damaged.zip', Buffer.from(damaged, 'latin1'))
  await expect(unpack('damaged.zip')).rejects.toThrow('The archive is damaged (checksum of memory/a.md)')
  write('half.zip', bytes.subarray(0, bytes.length / 2))
  await expect(unpack('half.zip')).rejects.toThrow('The archive is damaged')
  write('empty.zip', '')
  for (const cutOff of ['half.zip', 'empty.zip']) {
    await expect(workOnFiles('readManifest', inHome(cutOff))).rejects.toThrow('Damaged or incomplete')
  }
  // A file that was never an archive gives null, while one that is cut off is an error.
  write('notes.zip', 'My notes')
  expect(await workOnFiles('readManifest', inHome('notes.zip'))).toBeNull()
  await expect(unpack('saved.zip', 5)).rejects.toThrow('Extracted 3 files but manifest expects 5')
  // Both files are sound and their number is right, so that only the lack of a database is left to
  // complain about.
  await expect(unpack('other.zip', 2)).rejects.toThrow('The backup holds no database')
  await zip({ 'workspace/duvevov.db': 'No database. '.repeat(99) })
  await expect(unpack('other.zip', 1)).rejects.toThrow('The backup’s database is damaged')
  // The archive has three files. One fewer than expected is accepted, while two fewer were refused
  // above.
  await unpack('saved.zip', 4)
})

test('a picture keeps its colours in its file', async () => {
  const path = inHome('screen.png')
  // The pixels come in as blue, green, red and alpha, but PNG wants red first: 10, 20, 30, 40 is
  // read back as 30, 20, 10, 40.
  const data = Buffer.from([10, 20, 30, 40, 1, 2, 3, 255])
  await workOnFiles('writePicture', { path, width: 1, height: 2, data })
  const written = PNG.sync.read(readFileSync(path))
  expect([written.width, written.height, ...written.data]).toEqual([1, 2, 30, 20, 10, 40, 3, 2, 1, 255])
})
