/*
 * Checks the rules of the mirror that can be tried on plain values, without a vault on disk. They
 * cover how names become folder names, how folders are shared out among agents, which way a file
 * is synchronised, and what the linking notes contain.
 */
import { expect, test } from 'vitest'
import { decideSync } from './decision.ts'
import { buildMapping, sanitizeFolderName } from './naming.ts'
import { buildAgentHub, buildTopIndex, hubFileName } from './notes.ts'

// Windows reserves names such as `CON` and `LPT3` in either case and with any ending, so the
// underscore goes before the first dot; `COM10` isn't reserved. The last two rows are about
// cutting long names: no dot or space may be left at the end, and no half of an emoji, which takes
// two UTF-16 units.
test.each([
  ['CON', 'CON_'],
  ['con.notes', 'con_.notes'],
  ['Lpt3.notes', 'Lpt3_.notes'],
  ['COM10', 'COM10'],
  ['CONSOLE', 'CONSOLE'],
  ['R&D: Ops/Dev', 'R&D- Ops-Dev'],
  ['Tab\tand\nline', 'Tabandline'],
  ['   ', 'Agent'],
  ['---', 'Agent'],
  ['...', 'Agent'],
  ['?', 'Agent'],
  ['../..', '..-'],
  ['Report. . .', 'Report'],
  [`${'x'.repeat(62)}. tail`, 'x'.repeat(62)],
  [`${'x'.repeat(63)}😀`, 'x'.repeat(63)],
])('the agent %j has the folder %j', (name, folder) => {
  expect(sanitizeFolderName(name)).toBe(folder)
})

/**
 * The id is the position in the list, so in two calls the same position means the same agent,
 * whatever its name.
 */
const named = (...names: string[]) => names.map((name, index) => ({ id: String(index), name }))
const foldersOf = (
  agents: ReturnType<typeof named>,
  ...rest: [Parameters<typeof buildMapping>[1], string[]]
) => buildMapping(agents, ...rest).map(({ folderName }) => folderName)

test('no two agents share a folder, whatever they are or were called', () => {
  expect(foldersOf(named('Sam', 'sam', 'GlobalMemory.md'), [], [])).toEqual([
    'Sam',
    'sam (2)',
    'GlobalMemory.md (2)',
  ])
  expect(foldersOf(named('Sam'), [], ['Sam'])).toEqual(['Sam (2)'])
  const before = buildMapping(named('Sam', 'Ida'), [], [])
  // Agent 0 was `Sam` and is now `Samuel`: the folder follows the name, while `Ida` keeps hers.
  expect(foldersOf(named('Samuel', 'Ida'), before, [])).toEqual(['Samuel', 'Ida'])
  // They swap names, and a third takes one of them: the old folders are still in their places.
  expect(foldersOf(named('Ida', 'Sam', 'Sam'), before, [])).toEqual(['Ida (2)', 'Sam (2)', 'Sam (3)'])
})

// The columns are workspace, vault, baseline and decision. With `b`, nothing and `a`, the
// remaining copy was edited after the other had last equalled it, so it's a conflict and not a
// plain restore. In the last row there is no baseline to tell which side is older.
test.each([
  ['a', 'a', undefined, 'none'],
  [undefined, 'a', undefined, 'to-workspace'],
  [undefined, 'a', 'a', 'to-workspace'],
  [undefined, 'b', 'a', 'conflict'],
  ['a', undefined, undefined, 'to-vault'],
  ['a', undefined, 'a', 'to-vault'],
  ['b', undefined, 'a', 'conflict'],
  ['a', 'b', 'a', 'to-workspace'],
  ['b', 'a', 'a', 'to-vault'],
  ['b', 'c', 'a', 'conflict'],
  ['a', 'b', undefined, 'conflict'],
])('workspace %s, vault %s, both before %s: %s', (workspace, vault, baseline, decision) => {
  expect(decideSync({ workspace, vault, baseline })).toBe(decision)
})

test('the notes that link the others', () => {
  expect(hubFileName('user')).toBe('user (agent).md')
  // `slice(4)` skips what comes before the links, and the last empty string shows that the note
  // ends with a line break.
  expect(buildAgentHub('Vaz', ['Soul.md', 'Memory.md']).split('\n').slice(4)).toEqual([
    '- [[DuvevOV/Vaz/Soul|Soul]]',
    '- [[DuvevOV/Vaz/Memory|Memory]]',
    '',
    'Part of [[DuvevOV/DuvevOV|DuvevOV]]',
    '',
  ])
  expect(buildTopIndex([], false)).toContain('## Agents\n\n_No agents yet._\n')
  const mapping = buildMapping(named('Skills'), [], [])
  expect(buildTopIndex(mapping, true).split('\n').slice(6)).toEqual([
    '- [[DuvevOV/Skills/Skills (agent)|Skills]]',
    '',
    '## Shared',
    '',
    '- [[DuvevOV/GlobalMemory|GlobalMemory]]',
    '',
  ])
})
