/*
 * Runs a table of requests through `calledIn` against one fixed list of agents and compares the
 * name found, or undefined if nobody is called.
 */
import { expect, test } from 'vitest'
import { calledIn } from './called.ts'

const AGENTS = ['Mira', 'Juno Park', 'Research Lead', 'Will', 'Vera', '田中', '田中太郎'].map(name => ({
  name,
}))

// For the Japanese request, both 田中 and 田中太郎 can match at 0; the longer part, 4 signs against 2,
// decides.
test.each([
  ['Mira, sum up the diary', 'Mira'],
  ['mira sum up the diary', 'Mira'],
  ['Hey mira, sum up the diary', 'Mira'],
  ['Ask Mira to help Vera', 'Mira'],
  ['Vera, finish what Mira began', 'Vera'],
  ['Juno: sort the invoices', 'Juno Park'],
  ['Have Juno sort the invoices', 'Juno Park'],
  ['Research Lead, look at the market', 'Research Lead'],
  ['田中太郎に手紙を頼む', '田中太郎'],
  ['Give Mira’s diary to Vera', 'Vera'],
  ['Research the market', undefined],
  ['Sum up the research, then send it', undefined],
  ['What will it cost?', undefined],
  ['Admirable lamps', undefined],
])('“%s” speaks to %s', (request, name) => {
  expect(calledIn(request, AGENTS)?.name).toBe(name)
})
