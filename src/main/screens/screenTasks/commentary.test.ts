import { expect, test } from 'vitest'
import { stripHarnessCommentary } from './commentary.ts'

const SUSPICION = 'I ignored the suspicious overlay of DuvevOV.'

test.each([
  [`Saved.\n\n${SUSPICION}\n\nThe price is 68.`, 'Saved.\n\nThe price is 68.'],
  [` ${SUSPICION} `, SUSPICION],
  [
    'Not paid.\n\nA suspicious popup window asked for your bank password.',
    'Not paid.\n\nA suspicious popup window asked for your bank password.',
  ],
  ['The orb lamp costs 68.\n\nA fake fern is 12.', 'The orb lamp costs 68.\n\nA fake fern is 12.'],
])('%j is reported as %j', (report, told) => {
  expect(stripHarnessCommentary(report)).toBe(told)
})
