/*
 * Tries `replaceFile` on real files in a temporary folder: first through two links, then with a
 * check that fails.
 */
import {
  chmodSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { replaceFile } from './replaceFile.ts'

test.skipIf(process.platform === 'win32')(
  'a link stays a link, rights stay, and nothing beside the file is touched',
  () => {
    const folder = mkdtempSync(join(tmpdir(), 'duvevov-'))
    const [file, link, beside, missing] = ['Soul.md', 'link.md', 'Soul.md.new', 'missing.md'].map(name =>
      join(folder, name),
    ) as [string, string, string, string]
    writeFileSync(file, 'old')
    writeFileSync(beside, 'the user’s')
    chmodSync(file, 0o640)
    symlinkSync('Soul.md', link)
    // This link leads to nothing yet. The write has to make `later.md`, not put a file in the
    // place of the link.
    symlinkSync('later.md', missing)

    replaceFile(link, 'new')
    replaceFile(missing, 'made')
    expect(readFileSync(file, 'utf8')).toBe('new')
    expect(statSync(file).mode & 0o777).toBe(0o640)
    expect(readFileSync(join(folder, 'later.md'), 'utf8')).toBe('made')

    const fail = () => {
      throw new Error('changed meanwhile')
    }
    expect(() => replaceFile(file, 'newer', fail)).toThrow('changed meanwhile')
    expect(readFileSync(file, 'utf8')).toBe('new')
    expect(readFileSync(beside, 'utf8')).toBe('the user’s')
    // The four made above and `later.md`. A draft left behind by a replacement, finished or
    // prevented, would be one more.
    expect(readdirSync(folder)).toHaveLength(5)
  },
)
