/*
 * Checks both readings that readPages gives of a stored page: in text, named signs become gaps; in
 * seen, signs are decoded and marks for breaking words vanish.
 */
import { createHash } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readPages } from './readPages.ts'

// In the third row, 150 is 0x96, which is decoded as windows-1252 to “–”; the unknown &nothing;
// leaves a gap, dropped at the end.
test.each([
  [
    'No tax is due if your sales are &lt; 25,000&nbsp;&euro;.',
    'No tax is due if your sales are 25,000 .',
    'No tax is due if your sales are < 25,000 €.',
  ],
  ['Store it at &minus;5 &deg;C', 'Store it at 5 C', 'Store it at −5 °C'],
  ['It&#8217;s <b>R&D</b> &#x41;&#150;&#66; &nothing;', 'It&#8217;s R&D &#x41;&#150;&#66;', 'It’s R&D A–B'],
  [
    'Die Um&shy;satz\u00ADsteuer<wbr>vor&#173;an\u200Bmel&ZeroWidthSpace;dung &shy; ist fällig',
    'Die Um satz\u00ADsteuer vor&#173;an\u200Bmel&ZeroWidthSpace;dung ist fällig',
    'Die Umsatzsteuervoranmeldung ist fällig',
  ],
])('“%s” is read as its readers see it', async (html, text, seen) => {
  const folder = mkdtempSync(join(tmpdir(), 'duvevov-page-'))
  const path = join(folder, 'page.html')
  writeFileSync(path, html)
  // With any other hash, text would be null and seen empty.
  const [page] = await readPages([{ path, hash: createHash('sha256').update(html).digest('hex') }])
  expect(page).toMatchObject({ text, seen, begin: 0 })
  rmSync(folder, { recursive: true })
})
