/*
 * Checks how `toldAs` shortens long texts so that a list stays readable as a whole. The limit for
 * each text depends on the number of entries, so most tests add 19 short ones: 30,000 / 20 leaves
 * 1,500 characters each.
 */
import { expect, test } from 'vitest'
import { toldAs } from './pagedLists.ts'

// Two entries get 15,000 characters each. Of the 100,000 in the first, 85,000 are left out.
test('a long mail in a list leaves room for the others, and says that it goes on', () => {
  const entries = [{ text: 'Dear all. '.repeat(10_000) }, { text: 'Are you free on Friday?' }]
  expect(toldAs('threads', { entries, hasMore: false })).toEqual({
    incomplete: 'Of long texts, only the beginning was read.',
    threads: [
      { text: expect.stringMatching(/^(Dear all. )+ \[… and 85,000 more characters\. Read this one alone/) },
      entries[1],
    ],
  })
})

const LINK = `https://click.news.example/ls/${'x'.repeat(200)}`

test.each([
  [
    'its tracking addresses',
    `Lamps [${LINK}] are <${LINK}> cheaper (${LINK}) now. `.repeat(10),
    /^Lamps \[…\] are \[…\] cheaper/,
  ],
  [
    'sentences that follow an address at once',
    `詳細は${LINK}を。次回はhttps://lamps.example/です。${'必ず出席してください。'.repeat(10)}${`${LINK} `.repeat(9)}`,
    /^詳細は\[…\]を。次回はhttps:\/\/lamps\.example\/です。(必ず出席してください。){10}.*\[Each “\[…\]” is a long address\. Read this one alone to see them\.\]$/,
  ],
  [
    'its invisible filler',
    `Lamps are cheaper.${'\u034f \u200c \u00a0\ufeff '.repeat(900)}Look!`,
    /^Lamps are cheaper\.\sLook!$/,
  ],
  [
    'its blanks',
    `Lamps${' '.repeat(100_000)}are\u200c${'\n '.repeat(100_000)}cheaper`,
    /^Lamps are\u200c\n\ncheaper$/,
  ],
  [
    'words of a script that joins its letters',
    `می\u200cخواهم 👩\u200d🔧 `.repeat(50) + `${LINK} `.repeat(9),
    /^(می\u200cخواهم 👩\u200d🔧 ){50}(\[…\] ){9}/,
  ],
])('of a newsletter in a list, one reads its news, whatever else it holds: %s', (_, text, read) => {
  const others = Array(19).fill({ text: 'Are you free on Friday?' })
  const told = toldAs('threads', { entries: [{ text }, ...others], hasMore: false })
  // Without `incomplete`, nothing was cut: each text is beyond 1,500 characters at first, but fits
  // once filler and long addresses are gone. Those with long addresses have more than eight, so
  // none is put back.
  expect(told).toEqual({ threads: [{ text: expect.stringMatching(read) }, ...others] })
})

const FILE = `https://firm.sharepoint.example/:w:/g/${'y'.repeat(150)}`
// Six links are few enough to be kept: 5 × 230 + 190 = 1,340 characters, within their own room of
// 1,500. In the second case, the address spans characters 1,481 to 1,507, so the cut would halve
// it and it goes.
test.each([
  [
    'below the links of its head',
    `${`${LINK} `.repeat(5)}Your parcel arrives on Tuesday: <${FILE}>${' Dear all.'.repeat(200)}`,
    [...Array(5).fill(LINK), FILE],
  ],
  [
    'where it is cut within an address',
    `${'So. '.repeat(370)}https://lamps.example/green ${'So. '.repeat(9)}`,
    null,
  ],
])('of a long mail in a list, one reads words and links, each whole: %s', (_, text, links) => {
  const others = Array(19).fill({ text: 'Are you free on Friday?' })
  const told = JSON.stringify(toldAs('threads', { entries: [{ text }, ...others], hasMore: false }))
  expect(told.match(/https:[^\s>]+/g)).toEqual(links)
  expect(told.includes('on Tuesday')).toBe(links !== null)
  expect(told).toMatch(/ \[… and [\d,]+ more characters\. Read this one alone/)
})

// Each link has 431 characters. Four mails keep all three and use up 4 × 1,290 of the shared
// 6,000. The fifth has room for 840, later ones for the least, 700: one link each.
test('where all mails have several long links, each tells its first, and models can still hold the list', () => {
  const link = `https://safelinks.example/?url=${'z'.repeat(400)}`
  const text = `Here it is: ${`${link} `.repeat(3)}${'Dear all. '.repeat(200)}`
  const { threads } = toldAs('threads', { entries: Array(20).fill({ text }), hasMore: false })
  expect(threads).toEqual(Array(20).fill({ text: expect.stringContaining(link) }))
  expect(JSON.stringify(threads).length).toBeLessThan(50_000)
})
