/*
 * Checks which agent `matchAgent` picks for a request: one that is named, else one whose expertise
 * or job fits, else one that is free. The second test covers equal scores, where the project
 * decides.
 */
import { expect, test } from 'vitest'
import type { Agent } from '../../../../../../contract/index.ts'
import { matchAgent } from './matchAgent.ts'

/**
 * The responsibility is the same for all, so it adds equally to every score and decides nothing.
 */
const agent = (name: string, jobTitle: string, expertiseTags: string[] = [], status = 'idle') =>
  ({
    name,
    status,
    role: { jobTitle, department: '', primaryResponsibility: 'Does the work of the company', expertiseTags },
  }) as unknown as Agent

/**
 * Only Otto and Juno Park are idle. Otto comes first, so he gets what fits nobody.
 */
const WORKFORCE = [
  agent('Mira', 'Research Analyst', ['market'], 'running'),
  agent('Otto', 'Copywriter', ['SEO', 'product text']),
  agent('Juno Park', 'Data Clerk', ['invoices']),
  ...['たいき', 'だいき', '田中', '田中太郎', 'रीमा', 'राम', 'रामेश'].map(name =>
    agent(name, '', [], 'running'),
  ),
  agent('Tove', 'Bookkeeper', [], 'running'),
  agent('Attila the Hun', '', [], 'running'),
  agent('Maria de la Cruz', '', [], 'running'),
]

// In “otto, research the market”, Otto's name gives 20.04, which beats Mira's 3 for “market” and 2
// for “research”.
test.each([
  ['Check this invoice', 'Juno Park'],
  ['Compare the bookkeeping of March', 'Tove'],
  ['An analysis of the market', 'Mira'],
  ['otto, research the market', 'Otto'],
  ['Improve our SEO', 'Otto'],
  ['Tove, sum up the week', 'Tove'],
  ['Write to the landlord', 'Otto'],
  ['Escribe la carta', 'Otto'],
  ['Cruz, escribe la carta', 'Maria de la Cruz'],
  ['だいきに手紙を頼む', 'だいき'],
  ['田中太郎に手紙を頼む', '田中太郎'],
  ['रामलाई चिठी लेख्न भन', 'राम'],
  ['रामेशलाई चिठी लेख्न भन', 'रामेश'],
  // No agent fits, so it is one that is free.
  ['Hello', 'Otto'],
  ['写一首诗', 'Otto'],
])('“%s” is for %s', (request, name) => {
  expect(matchAgent(request, WORKFORCE)?.name).toBe(name)
})

test('of those who fit equally well, who works on the project gets the request', () => {
  const [mira, otto] = ['Mira', 'Otto'].map((name, at) => ({ ...agent(name, 'Copywriter'), id: `${at}` }))
  const match = (request: string) => matchAgent(request, [mira, otto] as Agent[], ['1'])?.name
  // Otto has the id “1”, so the project breaks the tie; Mira's name outweighs it.
  expect(['Write a text', 'Mira, write a text'].map(match)).toEqual(['Otto', 'Mira'])
})
