import '../../frame/storage/testing.ts'

import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { request } from '../../../../test/request.ts'
import { DEFAULT_WS_ID, db, WORKSPACE_DIR } from '../../frame/storage/index.ts'
import {
  agentFolderPath,
  appendToAgentFile,
  appendUserFact,
  backfillAgentFolders,
  createAgent,
  createChiefAgent,
  createHrAgent,
  deleteAgentFile,
  listAgentFiles,
  listUserFacts,
  PROTECTED_FILES,
  readAgentFile,
  registerAgentHandlers,
  replaceUserFact,
  sentencesNamed,
  takeVaultDirty,
  userProfile,
  writeAgentFile,
} from './index.ts'

registerAgentHandlers()

const hire = (name: string) =>
  createAgent({ workspaceId: DEFAULT_WS_ID, name, icon: '🦊', color: '#112233' }).id
const ada = hire('Ada')

/** Every Markdown file of the workspace with its text. */
function markdown() {
  const files = readdirSync(WORKSPACE_DIR, { recursive: true, encoding: 'utf8' })
  const notes = files.filter(file => /secret|\.(md|new)$/.test(file))
  return notes.sort().map(file => [file, readFileSync(join(WORKSPACE_DIR, file), 'utf8')])
}

test('hostile ids and file names reach nothing', () => {
  const other = hire('Other')
  writeFileSync(join(WORKSPACE_DIR, 'workspace', 'agents', 'secret'), 'keep')
  const before = markdown()
  const names = [
    '',
    '.',
    '..',
    '../secret',
    `../${other}/Notes.md`,
    '..\\secret',
    '/tmp/secret',
    'a\0b',
    'a\nb',
  ]
  const ids = [...names, `${ada}/../${other}`, undefined as unknown as string]
  const calls = [...names.map(name => ({ id: ada, name })), ...ids.map(id => ({ id, name: 'Notes.md' }))]
  for (const { id, name } of calls) {
    const refusal = id === ada ? 'Invalid filename: ' : 'Invalid agentId: '
    expect(() => readAgentFile(id, name)).toThrow(refusal)
    expect(() => writeAgentFile(id, name, 'gone')).toThrow(refusal)
    expect(() => appendToAgentFile(id, name, 'gone')).toThrow(refusal)
    expect(() => deleteAgentFile(id, name)).toThrow(refusal)
  }
  expect(markdown()).toEqual(before)
})

test('a file keeps its line ends, and the user’s editor sees none of them', async () => {
  const path = join(agentFolderPath(ada), 'Windows.md')
  writeFileSync(path, 'one\r\ntwo\r\n')
  const text = await request('agentFile:adminRead', ada, 'Windows.md')
  expect(text).toBe('one\ntwo\n')
  await request('agentFile:adminWrite', ada, 'Windows.md', `${text}three\n`, text)
  appendToAgentFile(ada, 'Windows.md', 'four')
  expect(readFileSync(path, 'utf8')).toBe('one\r\ntwo\r\nthree\r\n\r\nfour\r\n')
  rmSync(path)
})

test('a save never overwrites what changed on disk since the file was opened', async () => {
  const save = (text: string, baseline?: string | null) =>
    request('agentFile:adminWrite', ada, 'Plan.md', text, baseline)
  const conflict =
    'EXTERNAL_CHANGE: "Plan.md" changed on disk since it was opened — refusing to overwrite it.'
  await save('one', null)
  await expect(save('two', null)).rejects.toThrow(conflict)
  await save('two', 'one')
  writeFileSync(join(agentFolderPath(ada), 'Plan.md'), 'two, edited elsewhere')
  await expect(save('three', 'two')).rejects.toThrow(conflict)
  expect(readAgentFile(ada, 'Plan.md')).toBe('two, edited elsewhere')
  deleteAgentFile(ada, 'Plan.md')
  await expect(save('three', 'two')).rejects.toThrow(conflict)
  expect(listAgentFiles(ada).sort()).toEqual([...PROTECTED_FILES].sort())
  expect(readdirSync(agentFolderPath(ada))).toHaveLength(PROTECTED_FILES.length)
})

test('a start adds the files that are missing and changes none', () => {
  const bob = hire('Bob')
  const template = readAgentFile(bob, 'Memory.md')
  writeAgentFile(bob, 'Soul.md', 'Mine')
  rmSync(join(agentFolderPath(bob), 'Memory.md'))
  backfillAgentFolders()
  expect(readAgentFile(bob, 'Soul.md')).toBe('Mine')
  expect(readAgentFile(bob, 'Memory.md')).toBe(template)
  expect([takeVaultDirty(), takeVaultDirty()]).toEqual([true, false])
})

test('the five files of an agent stay, in whatever letter case they are named', () => {
  for (const name of ['Memory.md', 'memory.MD']) {
    expect(() => deleteAgentFile(ada, name)).toThrow(
      `Cannot delete protected file: ${name}. The five default`,
    )
  }
  expect(() => deleteAgentFile(ada, 'Nothing.md')).toThrow('File not found: Nothing.md')
})

test('facts about the user are noted one by one under one heading', () => {
  const { id } = createChiefAgent('Kaelo', 'warm')
  const profile = readAgentFile(id, 'User.md')
  appendUserFact(id, ' likes\n tea ')
  appendUserFact(id, 'Wohnt in der Hauptstr. 5 in Köln. Isst gern.')
  const today = new Date().toISOString().slice(0, 10)
  expect(readAgentFile(id, 'User.md')).toBe(
    `${profile}\n## Recorded facts (stated by the user, via profile.update)\n- likes tea (noted ${today})\n` +
      `\n- Wohnt in der Hauptstr. 5 in Köln. Isst gern. (noted ${today})\n`,
  )
  expect(() => appendUserFact(id, ' \n ')).toThrow('profile fact must not be empty')
})

test('a fact that is noted after the user has written below the others can be forgotten', () => {
  const { id } = createChiefAgent('Kaelo', 'warm')
  appendUserFact(id, 'Likes tea')
  // Earlier versions noted it below that.
  const mine = '## Mine\nCall me Rhea.\n\n- Has a dog (noted 2026-01-02)\n'
  writeAgentFile(id, 'User.md', `${readAgentFile(id, 'User.md')}\n${mine}`)
  appendUserFact(id, 'Allergic to nuts')
  expect(listUserFacts(id).map(({ fact }) => fact)).toEqual(['Likes tea', 'Allergic to nuts', 'Has a dog'])
  for (const fact of ['Allergic to nuts', 'Has a dog']) replaceUserFact(id, fact)
  expect(readAgentFile(id, 'User.md')).toMatch(/Likes tea .*\n+## Mine\nCall me Rhea\.\n$/)
})

test('the chief reads nothing of the template, and each fact once: all, or the newest that fit and how many don’t', () => {
  const { id } = createChiefAgent('Kaelo', 'warm')
  expect(userProfile(id, 1000)).toBe('')
  for (let n = 0; n < 50; n++) for (const fact of ['Likes tea', `Has ${n} cats`]) appendUserFact(id, fact)
  const facts = userProfile(id, 220).match(/(?<=^- ).*(?= \(noted)/gm)
  expect(facts).toEqual([
    'Has 45 cats',
    'Has 46 cats',
    'Has 47 cats',
    'Has 48 cats',
    'Likes tea',
    'Has 49 cats',
  ])
  writeAgentFile(id, 'User.md', `${readAgentFile(id, 'User.md')}\n## Mine\nCall me Rhea.\n`)
  expect(userProfile(id, 0)).toMatch(
    /^# User — Kaelo\n## Rec.*\n\(51 more recorded .*\n## Mine\nCall me Rhea\.$/,
  )
  expect(userProfile(id).match(/^- /gm)).toHaveLength(51)
  expect(userProfile(id)).not.toContain('left out')
})

test.each([
  ['Wohnt in der Hauptstr. 5 in Köln', 'in Köln', 'Wohnt in der Hauptstr. 5 in Köln', ''],
  [
    'Has $$ in cash. My editor is Dr. Lamp. Call me Rhea.',
    'editor Lamp',
    'My editor is Dr. Lamp.',
    'Has $$ in cash. Call me Rhea.',
  ],
  [
    'Work: The book comes out in April. Call me Rhea.',
    'April',
    'The book comes out in April.',
    'Work: Call me Rhea.',
  ],
  [
    'Lives in Köln. Works in Bonn. Likes tea.',
    'Lives in Köln',
    'Lives in Köln.',
    'Works in Bonn. Likes tea.',
  ],
  [
    'Work: The book comes out in April.',
    'Work: The book comes out in April.',
    'Work: The book comes out in April.',
    '',
  ],
])('of “%s”, “%s” names its sentence alone, and only that goes', (fact, words, part, rest) => {
  const { id } = createChiefAgent('Kaelo', 'warm')
  appendUserFact(id, fact)
  expect(sentencesNamed(fact, words)).toBe(part)
  replaceUserFact(id, part, 'Costs $$ 7')
  expect(listUserFacts(id).map(noted => noted.fact)).toEqual([...(rest ? [rest] : []), 'Costs $$ 7'])
})

test('only a noted fact is replaced or removed, wherever it stands', () => {
  const { id } = createChiefAgent('Kaelo', 'warm')
  const own = 'Lives in Hamburg (noted 2026-01-01)'
  writeAgentFile(id, 'User.md', `# User\r\n- ${own}\r\n`)
  for (const fact of ['Lives in Hamburg', 'Likes tea', 'Has a cat']) appendUserFact(id, fact)
  appendToAgentFile(id, 'User.md', `# Mine\n- ${own}`)
  expect(replaceUserFact(id, 'Lives in Hamburg', 'Lives in  Bremen')).toBe('Lives in Bremen')
  expect(replaceUserFact(id, 'Likes tea')).toBeUndefined()
  expect(() => replaceUserFact(id, 'Likes tea', 'Likes milk')).toThrow('no longer recorded')
  expect(listUserFacts(id).map(({ fact }) => fact)).toEqual(['Lives in Bremen', 'Has a cat'])
  const file = readAgentFile(id, 'User.md')
  expect(file.split(own)).toHaveLength(3)
  expect(file.replaceAll('\r\n', '')).not.toContain('\n')
})

test('who may read and write in another agent’s folder', async () => {
  const bob = hire('Bob')
  writeAgentFile(bob, 'User.md', 'private')
  const keeper = hire('Keeper')
  db.run(`UPDATE agents SET privileged_roles = '["memory_manager"]' WHERE id = ?`, [keeper])
  const requesters = { self: bob, chief: createChiefAgent('Kaelo', 'warm').id, hr: createHrAgent('Hana').id }
  const everyone = { ...requesters, keeper, worker: ada }
  const attempts: [string, (requester: string) => Promise<unknown>, string][] = [
    ['list', by => request('agentFile:list', by, bob), 'self chief hr keeper'],
    ['read', by => request('agentFile:read', by, bob, 'Memory.md'), 'self chief hr keeper'],
    ['read the profile', by => request('agentFile:read', by, bob, 'User.md'), 'self chief'],
    ['read it in other letters', by => request('agentFile:read', by, bob, 'uSER.md'), ''],
    ['write a skill', by => request('agentFile:append', by, bob, 'Skills.md', 'Sums'), 'self hr'],
    ['write a memory', by => request('agentFile:write', by, bob, 'Memory.md', 'Lies'), 'self'],
    ['delete', by => request('agentFile:delete', by, bob, 'User.md'), 'self'],
    ['write global memory', by => request('agentFile:writeGlobalMemory', by, 'All'), 'chief keeper'],
  ]
  for (const [what, attempt, allowed] of attempts) {
    const done: string[] = []
    for (const [name, id] of Object.entries(everyone)) {
      await attempt(id).then(
        () => done.push(name),
        () => {},
      )
    }
    expect([what, done.join(' ')]).toEqual([what, allowed])
  }
  await expect(request('agentFile:append', requesters.hr, bob, 'Memory.md', 'x')).rejects.toThrow(
    `Agent ${requesters.hr} (hr) may not write Memory.md in agent ${bob}'s folder — ` +
      'HR may only write Learn.md, Knowledge.md, Skills.md.',
  )
})

test('only an autonomous agent adds to its own knowledge', async () => {
  const before = readAgentFile(ada, 'Knowledge.md')
  for (const mode of ['supervised', 'semi', 'unheard-of', 'autonomous']) {
    expect(readAgentFile(ada, 'Knowledge.md')).toBe(before)
    db.run('UPDATE agents SET trust_mode = ? WHERE id = ?', [mode, ada])
    const answer = mode === 'autonomous' ? 'promoted' : 'needs_confirmation'
    expect(await request('agentFile:promoteKnowledge', ada, 'Ask first')).toBe(answer)
  }
  expect(readAgentFile(ada, 'Knowledge.md')).toBe(`${before}\nAsk first\n`)
})
