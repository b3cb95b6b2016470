/*
 * Checks that the guidance comes back unchanged and apart from the topics, whether these stand in
 * a last line, a list, Japanese, a first line or nowhere.
 */
import { expect, test } from 'vitest'
import { partsOfGuidance } from './topics.ts'

const GUIDE = 'Check the rims first.\n\nThen the pads.'

// In the first row "*tax*", "the" and "C" fall to the filter for short words.
test.each([
  [
    'a line',
    `${GUIDE}\n\nKNOWN BY: rim brake*, *bremse*, VAT, tax*, *tax*, the, C.`,
    ['rim brake*', '*bremse*', 'VAT', 'tax*'],
  ],
  [
    'a list',
    `${GUIDE}\n\n**Known by:**\n\n- **rim brakes**\n* pads\n3. Felgen\n\n`,
    ['rim brakes', 'pads', 'Felgen'],
  ],
  ['a line in Japanese', `${GUIDE}\n\nKNOWN BY：自転車、ブレーキ。`, ['自転車', 'ブレーキ']],
  ['a first line', `KNOWN BY: rim brakes; pads\n\n${GUIDE}`, ['rim brakes', 'pads']],
  ['nothing', GUIDE, []],
])('what HR names is taken from %s', (_form, answer, topics) => {
  expect(partsOfGuidance(answer)).toEqual({ guidance: GUIDE, topics })
})
