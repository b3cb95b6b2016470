/*
 * Runs the memory notes against real files, partly through request channels and partly through the
 * functions themselves. The storage test module is imported first, so it is evaluated before the
 * modules that work with folders. Notes are mostly made by one helper with a fixed time, then
 * listed, recalled, searched, corrected or deleted. The only hook here handles the clock and
 * clears no notes, so the order of tests matters: the first expects a vault with a single note,
 * while later ones look for their own entries or compare with earlier figures.
 */
import '../../../frame/storage/testing.ts'

import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../../../test/request.ts'
import type { MemoryScope } from '../../../../contract/index.ts'
import { DEFAULT_WS_ID, WORKSPACE_DIR } from '../../../frame/storage/index.ts'
import {
  buildAgentContext,
  createAgent,
  readAgentFile,
  scaffoldAgentFolder,
} from '../../../records/agents/index.ts'
import { createClient, createProject } from '../../../records/organisation/index.ts'
import { createTask, getTask } from '../../../records/tasks/index.ts'
import { getAgentTrustStats, listAgentOutcomes } from '../../../records/trust/index.ts'
import { registerMemoryNoteHandlers } from './channels.ts'
import { MEMORY_DIR, resolveScopeForProject } from './folders.ts'
import { parseTagsFromFrontmatter } from './frontmatter.ts'
import { recallMemory } from './recall.ts'
import { writeStagingNote } from './staging.ts'
import { findVaultNoteForTask, writeVaultNote } from './vault.ts'

registerMemoryNoteHandlers()

const NOW = '2026-03-05T14:07:33.512Z'
const VAULT = join(MEMORY_DIR, 'vault')
const read = (path: string) => readFileSync(path, 'utf8')

/**
 * `more` is spread last, so it can replace the default task id and add a scope. All notes made
 * here share agent and time, so equal task texts lead to equal file names.
 */
function remember(taskText: string, summary: string, more: { taskId?: string; scope?: MemoryScope } = {}) {
  const common = { taskId: 't', agentName: 'Research Bot', managerName: 'Dadoz', createdAt: NOW }
  return writeVaultNote({ ...common, taskText, summary, keyFacts: [], tags: [], connections: [], ...more })
}

beforeEach(() => {
  // Just the date is faked. Timers stay real, because one test waits for a change on disk to be
  // noticed.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(NOW) })
  return () => vi.useRealTimers()
})

test('a note is a text for people, and says on its list what it is about', async () => {
  // The manager's name carries a line break and a second "agent:" key. The expected text below
  // shows it folded into one quoted value, so the note still belongs to Research Bot.
  const path = writeVaultNote({
    taskId: 't1',
    agentName: 'Research Bot',
    taskText: 'Compare loans!',
    summary: 'Two banks were asked.',
    keyFacts: ['4 % at most'],
    tags: ['loan', 'bank'],
    connections: ['Old loans'],
    managerName: 'Dadoz\nagent: Eve',
    createdAt: NOW,
  })
  // The name is made of the day, the agent and the task; capitals, spaces and the exclamation mark
  // don't survive.
  expect(basename(path)).toBe('2026-03-05_research-bot_compare-loans.md')
  expect(read(path)).toBe(`---
taskId: t1
agent: Research Bot
processedBy: 'Dadoz agent: Eve'
createdAt: ${NOW}
scope: default
tags:
  - loan
  - bank
---

## Task

Compare loans!

## Summary

Two banks were asked.

## Key Facts

- 4 % at most

## Connections

- [[Old loans]]

## Tags

#loan  #bank`)
  expect(await request('memory:listVault')).toEqual([
    {
      id: '2026-03-05_research-bot_compare-loans',
      filePath: path,
      title: 'Compare loans!',
      agentName: 'Research Bot',
      // Neither the task nor an agent with that name exists, so it can be anybody's work.
      agentId: '* stranger',
      tags: ['loan', 'bank'],
      createdAt: NOW,
      sizeBytes: Buffer.byteLength(read(path)),
      preview: expect.stringMatching(/^Task\n\nCompare loans!\n\nSummary/),
    },
  ])
})

// The third case ends its list at "other: x", so "c" is no tag. In the fourth, a blank line right
// after the key ends the list before it has begun.
test.each([
  ['tags: [a, "b c", \'d\',]', ['a', 'b c', 'd']],
  ['tags : a, b', ['a', 'b']],
  ['tags:\n  - a\n-  "b"\nother: x\n  - c', ['a', 'b']],
  ['tags:\n\n  - a', []],
])('people write tags in several ways: %j', (lines, tags) => {
  // The "tags: z" after the closing dashes belongs to the body and must not be read.
  expect(parseTagsFromFrontmatter(`---\nagent: x\n${lines}\n---\ntags: z`)).toEqual(tags)
})

test('no note takes the place of another one, and any text gives a file name', async () => {
  // Both notes have the same day, agent and task text, so they compete for one file name. Reading
  // both afterwards shows that neither was overwritten.
  const paths = ['First', 'Second'].map(summary => remember('Write the daily report for us', summary))
  expect(paths.map(path => /Summary\n\n(.*)/.exec(read(path))?.[1])).toEqual(['First', 'Second'])
  // None of these letters is kept in a file name, so nothing follows the last underscore.
  expect(basename(remember('Привет', ''))).toBe('2026-03-05_research-bot_.md')
  expect(read(remember('x'.repeat(1000), 'Long'))).toContain('Long')
})

test('the notes of a project lie in a folder of their own', async () => {
  const client = createClient('Acme')
  const forClient = resolveScopeForProject(createProject('Site', client.id).id)
  const own = resolveScopeForProject(createProject('Garden').id)
  // Text and task id are the same in both scopes, so only the folder can tell the notes apart.
  const paths = [forClient, own].map(scope => remember('Plan', '', { scope, taskId: 'planned' }))

  expect(await request('memory:listVault', 10, forClient)).toMatchObject([{ filePath: paths[0] }])
  expect(await request('memory:listVault', 10, own)).toMatchObject([{ filePath: paths[1] }])
  expect(findVaultNoteForTask('planned', own)).toBe(paths[1])
  // Without a scope, the search doesn't look into project folders.
  expect(findVaultNoteForTask('planned')).toBeNull()
})

test('paths and ids that lead out of the memory folder reach nothing', async () => {
  // The file has proper front matter, so its place is the only reason to refuse it.
  const secret = join(WORKSPACE_DIR, 'secret.md')
  writeFileSync(secret, '---\ntaskId: t\n---\nsecret')
  // The link itself lies in the memory folder and only its target is outside. A check of the
  // path's text alone would let it through.
  const link = join(VAULT, '..', 'link.md')
  symlinkSync(secret, link)
  // The listing is compared before and after, so a stray folder created on the way to an error
  // would show as well.
  const everything = () => readdirSync(WORKSPACE_DIR, { recursive: true }).toSorted()
  const before = everything()

  for (const path of [secret, link, `${VAULT}/../../secret.md`, MEMORY_DIR, VAULT, '', 'secret.md']) {
    await expect(request('memory:readNote', path)).rejects.toThrow('Note not found')
    expect(await request('memory:deleteNote', path)).toEqual({ ok: false, error: 'Note not found' })
  }
  // Listing an impossible project gives an empty list, but writing to one throws, so that a note
  // isn't silently lost.
  for (const projectId of ['..', '../..', '', 'a/b', undefined as unknown as string]) {
    const scope = { type: 'personal', projectId } as const
    expect(await request('memory:listVault', 10, scope)).toEqual([])
    expect(() => remember('x', '', { scope })).toThrow('No memory can be kept')
  }
  expect(everything()).toEqual(before)

  const scope = { type: 'default' } as const
  const task = { agentName: '', agentId: '', taskText: '', result: '', provider: '', scope }
  // Each slash of the id becomes a hyphen: "../../.." turns into "..-..-..", and with ".json" it
  // is a plain file name inside the staging folder.
  const staged = writeStagingNote({ ...task, taskId: '../../..', createdAt: NOW })
  expect(staged).toBe(join(MEMORY_DIR, 'staging', '2026-03-05T14-07-33_..-..-...json'))
})

test('a note that is gone already counts as deleted', async () => {
  const path = remember('Delete me', '')
  expect(await request('memory:deleteNote', path)).toEqual({ ok: true })
  // The path is inside the memory folder, so a missing file is fine here, unlike the outside paths
  // of the test above, which are refused.
  expect(await request('memory:deleteNote', path)).toEqual({ ok: true })
  await expect(request('memory:readNote', path)).rejects.toThrow('Note not found')
})

test('recall counts words inside longer ones, repeated ones again, and sees every change', async () => {
  const one = remember('Zebrafish', 'zebra ZEBRAS azebraz')
  const other = remember('Other', 'A quokka and a zebra')
  const scores = (query: string, max?: number) =>
    recallMemory(query, max).map(({ filePath, score }) => [filePath, score])

  // The first note scores 4: once in "Zebrafish" and once in each of the three words of its
  // summary.
  expect(scores('the zebra!')).toEqual([
    [one, 4],
    [other, 1],
  ])
  // A word asked twice counts twice, so 4 becomes 8. The limit of 1 then drops the other note.
  expect(scores('zebra zebra quok-ka', 1)).toEqual([[one, 8]])
  // "and" stands in the second note but adds nothing as long as the query has a more telling word.
  expect(scores('and a zebra')).toEqual(scores('zebra'))
  // "eb" is part of "zebra" but too short to find anything. "and" does count when it is all that
  // was asked.
  expect([scores('eb'), scores('and')]).toEqual([[], [[other, 1]]])
  expect(recallMemory('unknownword quokka')).toMatchObject([
    {
      title: 'Other',
      agentName: 'Research Bot',
      relevantExcerpt: '…A quokka and a zebra…',
    },
  ])

  // Other programs can store letters in another form, and people ask in any.
  const note = remember('Café', 'Her name is O\u0308ztu\u0308rk')
  // One query has no marks and the other is in capitals, so neither marks nor case may matter on
  // either side.
  for (const query of ['ozturk', 'ÖZTÜRK']) expect(scores(query)).toEqual([[note, 1]])

  writeFileSync(one, 'rewritten by hand: aaaaaaaaa')
  await request('memory:deleteNote', other)
  // Nine letters hold "aaaa" twice without overlap, hence 2; "quokka" went with the deleted note.
  // The wait is needed because an edit from outside isn't noticed at once.
  await vi.waitFor(() => expect(scores('aaaa quokka')).toEqual([[one, 2]]), 20_000)
})

test('a note of any folder is found by any of its words, whatever their alphabet and length', async () => {
  const middle = `${'word '.repeat(2000)}VAT, follow\u2011up, встречаемся, 会议记录, C++, 5 € ${'word '.repeat(2000)}`
  const scope = resolveScopeForProject(createProject('Abroad', createClient('Far').id).id)
  const note = remember('Long', middle, { scope })
  const byHand = join(VAULT, 'Notes from Nürnberg.md')
  // Windows line ends and a single key, as another editor might leave them.
  writeFileSync(byHand, '---\r\nagent: Ana\r\n---\r\nMet the café owner')

  // Some queries are only the start of a word, and "research" is found through the agent's name
  // rather than the text.
  for (const query of ['vat', '“VAT”', 'follow-up', 'встреча', '会议', 'c++', '€', 'up VAT research']) {
    // The query is part of the compared value so that a failure tells which one it was.
    expect([query, await request('memory:findNotes', query)]).toEqual([
      query,
      { paths: [note], isNear: false },
    ])
  }
  // The three words come from three places: the file name, the body and the front matter.
  expect(await request('memory:findNotes', 'nurnberg cafe ana')).toMatchObject({ paths: [byHand] })
  // These words stand in every note.
  for (const query of ['key', 'summary', 'agent'])
    expect(await request('memory:findNotes', query)).toMatchObject({ paths: [] })
  // With no match at all, the answer is still marked as near, but has no paths.
  expect(await request('memory:findNotes', 'otters')).toEqual({ paths: [], isNear: true })
  // If no note has every word, the nearest ones are shown, even if the other words are common.
  const phone = remember('Phone', 'What is the number of my bank')
  expect(await request('memory:findNotes', 'VAT otters')).toEqual({ paths: [note], isNear: true })
  expect(await request('memory:findNotes', 'what is my VAT number')).toMatchObject({
    paths: expect.arrayContaining([phone, note]),
    isNear: true,
  })
  // The excerpt has to be cut around the hit, since the beginning of this note is only padding.
  expect(recallMemory('VAT', 1, scope)).toMatchObject([{ relevantExcerpt: expect.stringContaining('VAT') }])

  const listed = await request('memory:listNotes')
  // The id of a project's note has its folder in front, which keeps it distinct from a note of the
  // same name elsewhere.
  expect(listed.find(({ filePath }) => filePath === note)).toMatchObject({
    id: expect.stringMatching(/^[\w-]+\/2026-03-05_research-bot_long$/),
    projectId: scope.type === 'client' && scope.projectId,
  })
  expect(listed.find(({ filePath }) => filePath === byHand)).toMatchObject({ agentName: 'Ana' })
  // Removed so that no later test meets this handwritten note.
  rmSync(byHand)
})

test('a manual note is titled by its text', async () => {
  const text = 'Call the bank on Monday about the loan'
  const written = await request('memory:writeManual', { text, agentName: 'Research Bot' })
  // The file name stops after "monday", while the title below keeps the whole text.
  expect(written).toEqual({
    ok: true,
    filePath: join(VAULT, '2026-03-05_research-bot_call-the-bank-on-monday.md'),
  })
  expect(await request('memory:listVault')).toContainEqual(
    expect.objectContaining({ title: text, tags: ['manual', 'user-note'] }),
  )
})

test('flagging a task counts for trust, teaches the agent and corrects the note, not its corrections', async () => {
  const ada = createAgent({ workspaceId: DEFAULT_WS_ID, name: 'Ada', icon: '🦊', color: '#112233' })
  scaffoldAgentFolder(ada.id, ada.name)
  const text = 'Zip the\nfiles'
  const common = { workspaceId: DEFAULT_WS_ID, agentId: ada.id, agentName: 'Ada', agentColor: '', text }
  const { id: taskId } = createTask({ ...common, projectId: createProject('Files').id })
  const revision = { taskId, agentName: 'Ada', taskText: text, revision: 'As tar' }
  // This correction carries the same task id and is written before the original, so flagging has
  // to tell the two apart.
  expect(await request('memory:writeRevision', revision)).toMatchObject({ ok: true })
  // The original lies in the default folder although its task has a project, and flagging must
  // find it there too.
  const original = remember(text, 'Zipped', { taskId })

  const flag = { taskId, agentId: ada.id, reason: 'Wrong folder' }
  expect(await request('tasks:flagIncorrect', flag)).toEqual({ ok: true })

  expect(getTask(taskId)).toMatchObject({ flagged: true, flagReason: 'Wrong folder' })
  expect(getAgentTrustStats(ada.id)).toMatchObject({ tasksRejectedQuality: 1 })
  expect(listAgentOutcomes(ada.id)).toMatchObject([{ taskId, taskText: text, note: 'Wrong folder' }])
  expect(readAgentFile(ada.id, 'Learn.md')).toContain(
    `---\nDate: ${NOW}\nTask: "Zip the files"\nFlagged: quality\nReason: Wrong folder\nResolution: (pending)\n`,
  )
  // The new keys go to the top of the front matter, and the old ones follow unchanged.
  expect(read(original)).toMatch(`---\nsuperseded: true\nsupersededAt: ${NOW}\ntaskId: ${taskId}\n`)
  const project = resolveScopeForProject(getTask(taskId)?.projectId)
  const [correction] = await request('memory:listVault', 10, project)
  expect(correction?.tags).toEqual(['correction', 'quality-rejection'])
  // The title ends at the line break of the task's text.
  expect(correction?.title).toBe('Correction: Zip the')
  const name = basename(original)
  expect(read(correction?.filePath ?? '')).toMatch(
    new RegExp(
      `\nsupersedes: ${name}\n[^]*\n\nWrong folder\n\n## Supersedes\n\n\\[\\[${name.slice(0, -3)}\\]\\]$`,
    ),
  )
  expect(await request('tasks:flagIncorrect', { ...flag, taskId: 'none' })).toEqual({
    ok: false,
    error: 'Task not found',
  })
})

test('an agent knows what was wrong with each of forty results, unless its model holds little', async () => {
  const { id: agentId } = createAgent({ workspaceId: DEFAULT_WS_ID, name: 'Bea', icon: '', color: '' })
  scaffoldAgentFolder(agentId, 'Bea')
  const common = { workspaceId: DEFAULT_WS_ID, agentId, agentName: 'Bea', agentColor: '' }
  // Numbers from 10 to 49 give forty tasks, all with two digits.
  for (let at = 10; at < 50; at++) {
    const text = `Write offer ${at} for a customer who wants lamps, doors or windows. ${'Mind the prices. '.repeat(6)}`
    const reason = `Mistake ${at}: our customers are addressed by their surname`
    const { id: taskId } = createTask({ ...common, text })
    expect(await request('tasks:flagIncorrect', { taskId, agentId, reason })).toEqual({ ok: true })
  }
  // Collects the numbers of the mistakes in the order in which the prompt names them.
  const known = (isShort: boolean) =>
    buildAgentContext(agentId, 'task', null, isShort).prompt.match(/(?<=Reason: Mistake )\d+/g)
  expect(known(false)).toEqual(Array.from({ length: 40 }, (_, at) => String(at + 10)))
  // For a model with a short context, most of the forty entries have to be left out.
  expect(known(true)?.length).toBeLessThan(12)
})

test('the figures count notes, and bytes outside the archive', async () => {
  // The folder is made before the first figures are taken, so that only the two files below make a
  // difference.
  mkdirSync(join(MEMORY_DIR, 'archive'), { recursive: true })
  const before = await request('memory:getStats')
  // These five bytes raise the archive's count but not the total.
  writeFileSync(join(MEMORY_DIR, 'archive', 'old.json'), '12345')
  // Not a note, so it changes no count, yet its three bytes are part of the total.
  writeFileSync(join(VAULT, 'other.txt'), '123')
  expect(await request('memory:getStats')).toEqual({
    ...before,
    archiveCount: before.archiveCount + 1,
    totalBytes: before.totalBytes + 3,
  })
})
