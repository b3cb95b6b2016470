/*
 * Compares the application's archive writer with yazl on one generated folder of notes, pictures
 * and a database. Everything is created once in `prepare`, and later rounds overwrite the same two
 * archives. These lie beside `root`, not in it, so no round packs the result of an earlier one.
 */
import { randomFillSync } from 'node:crypto'
import { createWriteStream, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { pipeline } from 'node:stream/promises'
import { ZipFile } from 'yazl'
import { workOnFiles } from '../../../src/main/frame/fileWork/index.ts'
import { emptyHome } from '../../home.ts'
import { type Figure, timed } from '../figure.ts'

const NOTES = 3000
const PICTURES = 30
const ROWS = 60_000

export default {
  name: 'A backup, against the bare archive library for the same files',
  limit: 1.3,
  rounds: 5,
  async prepare() {
    const home = emptyHome()
    const source = readFileSync('package-lock.json', 'utf8')
    // Each note starts 20 characters after the previous one, so neighbours overlap but aren't
    // equal.
    for (let i = 0; i < NOTES; i++)
      home.write(`root/memory/vault/${i}.md`, source.slice(i * 20, i * 20 + 3000))
    for (let i = 0; i < PICTURES; i++) {
      home.write(`root/workspace/artifacts/${i}.png`, '')
      // Random bytes barely compress, much like real pictures. Together these make 45 MB.
      writeFileSync(home.inside(`root/workspace/artifacts/${i}.png`), randomFillSync(Buffer.alloc(1_500_000)))
    }
    const database = new DatabaseSync(home.inside('root/workspace/duvevov.db'))
    database.exec('CREATE TABLE t (id INTEGER PRIMARY KEY, text)')
    const add = database.prepare('INSERT INTO t (text) VALUES (?)')
    // One transaction for all rows. Without it, SQLite would commit 60,000 times.
    database.exec('BEGIN')
    for (let i = 0; i < ROWS; i++) add.run(source.slice(i * 4, i * 4 + 500))
    database.exec('COMMIT')
    database.close()

    const root = home.inside('root')
    const destination = home.inside('ours.zip')
    // Listed before the clock starts, so the bare side doesn't pay for looking through the
    // folders.
    const files = home.listing('root').filter(path => statSync(join(root, path)).isFile())
    return {
      ours: () =>
        timed(() =>
          workOnFiles('writeArchive', { root, destination, draft: `${destination}.part`, appVersion: '' }),
        ),
      bare: () =>
        timed(async () => {
          const zip = new ZipFile()
          for (const path of files) zip.addFile(join(root, path), path, { compressionLevel: 6 })
          // Tells yazl that no more files follow. Without it, the output stream would never finish
          // and the pipeline would wait forever.
          zip.end()
          await pipeline(zip.outputStream, createWriteStream(home.inside('bare.zip')))
        }),
      end: async () => home.remove(),
    }
  },
} satisfies Figure
