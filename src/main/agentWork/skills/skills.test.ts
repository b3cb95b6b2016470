/*
 * Runs skills through their whole life: their text is parsed, they are installed as folders in the
 * workspace and rows in a database, offered to a task as guidance, found through a search and
 * removed again. The catalogue and GitHub are replaced by services of the test, whose addresses
 * must be set before the modules under test are loaded. The agent Mira is shared by many tests.
 * Only the catalogue's answer and two tables are reset between them, so agents and folders stay,
 * and a test that needs an agent without a past hires its own.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { request } from '../../../../test/request.ts'
import { startSkills } from '../../../../test/services/skills.ts'
import { replaceAddresses } from '../../../../test/vendors/index.ts'
import type { SkillDetail } from '../../../contract/index.ts'
import { GRADUATION } from '../../../contract/skills.ts'

/**
 * Static imports are evaluated before any statement here, so everything that might read an address
 * or open the storage is imported dynamically, after the addresses are replaced.
 */
const skills = await startSkills()
replaceAddresses(skills.addresses)
await import('../../frame/storage/testing.ts')
const { createAgent, deleteAgent } = await import('../../records/agents/index.ts')
const { registerApprovalHandlers } = await import('../../records/approvals/index.ts')
const { listChiefMessages } = await import('../../records/conversations/index.ts')
const { db, WORKSPACE_DIR } = await import('../../frame/storage/index.ts')
const { runSkillAcquisition, shorterQueries } = await import('./acquisition.ts')
const { buildSkillPromptLayers, registerSkillHandlers } = await import('./index.ts')
const { installSkill, listInstalledSkills } = await import('./installed.ts')
const { deriveInstructionSummary, parseFrontmatter, withoutScope } = await import('./skillText.ts')
registerSkillHandlers()
registerApprovalHandlers()

const hire = (name: string) => createAgent({ workspaceId: 'ws-default', name, icon: '', color: '#4A9EFF' }).id
const mira = hire('Mira')

// Without this, an answer that one test sets for the catalogue, such as one that never comes,
// would also meet the tests after it. Emptying the tables doesn't remove the folders of installed
// skills.
beforeEach(() => {
  skills.now.catalogue = undefined
  db.exec('DELETE FROM installed_skills; DELETE FROM chief_conversations')
})

// The rows cover a folded description whose lines are joined by blanks, a colon within a value,
// quotes with Windows line ends and a nested key after them, and a header without a description.
test.each([
  ['name: pdf\ndescription: >-\n  Fill in\n  forms', 'Fill in forms'],
  ['name: pdf\ndescription: Use when: a form is open', 'Use when: a form is open'],
  ['name: "pdf"\r\ndescription: \'Fill in\'\r\nmetadata:\r\n  a: b', 'Fill in'],
  ['name: pdf', undefined],
])('what stands before the guidance is read as its author meant it: %j', (header, description) => {
  const end = header.includes('\r') ? '\r\n' : '\n'
  const text = ['---', header, '---', '', '# Forms', 'Read them.', ''].join(end)
  // The body comes back trimmed and with plain line feeds, also from a text with Windows line
  // ends. For the last row, toEqual takes a description that is undefined and one that is absent
  // as the same.
  expect(parseFrontmatter(text)).toEqual({ name: 'pdf', description, body: '# Forms\nRead them.' })
})

test('a summary tells what a skill instructs', () => {
  const text = '---\nname: a\n---\n# Forms\n\nRead **all** fields.\n\n```js\nfill()\n```\n## Tables\nNone.'
  // Headings leave the running text and are listed at its end. Of a code block only the fence
  // lines go, so fill() stays.
  expect(deriveInstructionSummary(text)).toBe('Read all fields. fill() None. [sections: Forms · Tables]')
  // A text of 301 characters is one too long: 300 are kept, and the ellipsis comes on top of them.
  expect(deriveInstructionSummary('x'.repeat(301))).toBe(`${'x'.repeat(300)}…`)
})

/**
 * Makes a skill without any source being asked. The slug is what follows the last slash, so
 * 'a/b/pdf-forms' gives 'pdf-forms', and an id without a slash is its own slug. The hash is the
 * same for all contents, so no test built on this can tell two versions apart by it.
 */
const skill = (id: string, files: Readonly<Record<string, string>>): SkillDetail => ({
  id,
  slug: id.replace(/.*\//, ''),
  source: 'a/b',
  files: Object.entries(files).map(([path, contents]) => ({ path, contents })),
  hash: 'f'.repeat(64),
  fetchedVia: 'here',
  pinnedCommit: null,
  catalogHashComparison: 'unavailable:here',
})

test('a task gets the guidance that it is about, and hears of the rest', () => {
  const guide = '---\nname: PDF forms\ndescription: Fills in forms\n---\nRead all fields.'
  installSkill(
    mira,
    'skill-catalog',
    skill('a/b/pdf-forms', { 'SKILL.md': guide, 'scripts/fill.py': '' }),
    [],
  )
  installSkill(mira, 'local-folder', skill('notes', { 'SKILL.md': 'Be short.' }), [])
  const { alwaysLayer, injectedBodies } = buildSkillPromptLayers(mira, 'Fill in these FORMS!')
  // The first two lines are an introduction, and the skills follow it. Both are listed, though the
  // task is only about one of them.
  expect(alwaysLayer.split('\n').slice(2)).toEqual([
    '- notes: (no description)',
    '- PDF forms: Fills in forms',
  ])
  // Of a supporting file only its top folder is named, so an agent knows that there is more
  // without having its contents in the prompt.
  expect(injectedBodies).toBe(
    '## Active skill guidance\n### Skill guidance: PDF forms\nRead all fields.\n(Supporting files present but not loaded: scripts)',
  )
  // The list doesn't depend on the task, only the guidance does. An agent without skills gets no
  // list at all, not even its introduction.
  expect(buildSkillPromptLayers(mira, 'Write a letter')).toMatchObject({ alwaysLayer, injectedBodies: '' })
  expect(buildSkillPromptLayers(hire('Otto'), 'Fill in these forms')).toMatchObject({ alwaysLayer: '' })
})

test('a model without room for all guidance gets that which has the most in common with the task', () => {
  const ada = hire('Ada')
  const names = ['sales-lamps', 'invoice-sales-report', 'report-style', 'email-sales']
  for (const id of names) installSkill(ada, 'local-folder', skill(id, { 'SKILL.md': `By ${id}.` }), [])
  // The task has three words of 'invoice-sales-report', two of 'email-sales' and one of each of
  // the others. So as the share of room shrinks from 1 to 0.5, the last two fall out first.
  const guidance = (share: number) =>
    buildSkillPromptLayers(ada, 'Email the sales team about the invoice report', share).injectedBodies
  // Sorted on both sides, since only the choice of skills is tested here and not their order.
  expect(
    guidance(1)
      .match(/(?<=By )[\w-]+/g)
      ?.toSorted(),
  ).toEqual(names.toSorted())
  expect(
    guidance(0.5)
      .match(/(?<=By )[\w-]+/g)
      ?.toSorted(),
  ).toEqual(['email-sales', 'invoice-sales-report'])
  // Even a share of 0 leaves the best match in, so a task that has a fitting skill isn't left
  // without guidance. The skills that had to give way are named in a note.
  expect(guidance(0).match(/(?<=By )[\w-]+/g)).toEqual(['invoice-sales-report'])
  expect(guidance(0)).toMatch(/no room for the guidance of: .*email-sales/)

  // Of those whose names say as much, the one described for it.
  const best = { 'SKILL.md': '---\ndescription: For emails to our sales team\n---\nBy the best.' }
  // Both names have just “report” in common with the task, so the description has to decide. The
  // better one is installed first, so the test would fail if the latest installation won such a
  // tie.
  for (const [id, files] of Object.entries({ 'report-1': best, 'report-2': { 'SKILL.md': 'By another.' } }))
    installSkill(mira, 'local-folder', skill(id, files), [])
  const { injectedBodies } = buildSkillPromptLayers(mira, 'Email the sales team the report', 0)
  expect(injectedBodies).toContain('By the best.')
})

// In HTML the paragraph stays behind empty, while in Markdown the whole quoted line goes, together
// with the blank space that would be left at the end.
test.each([
  ['<p>45 days.</p><p>◆ SCOPE: within graduated scope</p><p>Ada</p>', '<p>45 days.</p><p></p><p>Ada</p>'],
  ['45 days.\n\n> **◆ SCOPE: within graduated scope**\n', '45 days.'],
])('“%s” goes out without what its agent says of its learning', (text, told) =>
  expect(withoutScope(text)).toBe(told),
)

test('a changed skill counts from the next task on', () => {
  const { installDir } = installSkill(mira, 'local-folder', skill('pdf', { 'SKILL.md': 'Be short.' }), [])
  expect(buildSkillPromptLayers(mira, 'This PDF').injectedBodies).toContain('Be short.')
  // The file is changed directly, without a second installation, so guidance that was remembered
  // from the first call would show up here as “Be short.”
  writeFileSync(join(installDir, 'SKILL.md'), 'Be exact, and long.')
  expect(buildSkillPromptLayers(mira, 'This PDF').injectedBodies).toContain('Be exact, and long.')
})

// These skills have no description, so the name alone decides. One of two words isn't enough, as
// with 'pdf-forms' and “PDF”. Japanese has no blanks between words: 請求書 within the task is enough,
// but の, which both texts contain, is not. “Verfügung” and “Prüfung” share only ü and an ending,
// which must not count as a common word.
test.each([
  ['pdf', 'Fill in this PDF.', true],
  ['счета', 'Проверь счета за май', true],
  ['pdf-forms', 'Read this PDF', false],
  ['請求書の作成', '田中さんに請求書を書いてください', true],
  ['請求書の作成', '田中さんの手紙を読んでください', false],
  ['चिठी लेखन', 'एउटा चिठी लेख', true],
  ['चिठी लेखन', 'रामको ठेगाना खोज', false],
  ['Verfügung', 'Die Prüfung steht an', false],
])('a skill called %s is followed in "%s": %s', (id, text, isFollowed) => {
  installSkill(mira, 'local-folder', skill(id, { 'SKILL.md': 'Be short.' }), [])
  expect(buildSkillPromptLayers(mira, text).matchedSlugs).toEqual(isFollowed ? [id] : [])
})

/**
 * The subjects are separated by dots, and one that fits is enough. A star lets a word go on at
 * that side: 'puncture*' fits “punctures” and '*honig*' fits “Lindenhonig”. A subject of two words
 * needs both, so “repair” alone doesn't bring up bicycles.
 */
const LESSON = 'Bicycle repair · Rim brakes · puncture* · *honig* · 自転車'
test.each([
  [LESSON, 'Write Mrs Berg how she adjusts her rim brakes', true],
  [LESSON, 'Write a repair plan for the kitchen tap', false],
  [LESSON, 'Two punctures in one day!', true],
  [LESSON, 'Wie lagere ich Lindenhonig?', true],
  [LESSON, '母の自転車を直してください', true],
  // A lesson of an earlier version has only its title.
  ['Energy labels', 'Explain the energy labels', true],
  ['Energy labels', 'Print the labels', false],
])('a lesson that is known by “%s” is followed in "%s": %s', (subject, text, isFollowed) => {
  // No task above contains “lesson” or “graduated”, so the name can't cause a match and the
  // subject has to.
  const contents = `---\nname: lesson-graduated\nsubject: ${subject}\n---\nGo slowly.`
  installSkill(mira, GRADUATION, skill('graduated/lesson-graduated', { 'SKILL.md': contents }), [])
  expect(buildSkillPromptLayers(mira, text).injectedBodies.includes('Go slowly.')).toBe(isFollowed)
})

// There are three ways out of the folder: through the path of a file, through the slug and through
// the part of the id before it.
test.each([
  ['a/b/pdf', { 'SKILL.md': '', '../../other/SKILL.md': 'Mine' }],
  ['a/b/..', { 'SKILL.md': '' }],
  ['../pdf', { 'SKILL.md': '' }],
])('nothing is written where a skill would leave its folder: %s %j', (id, files) => {
  // A newly hired agent has no folder yet, so its absence afterwards shows that nothing was
  // written. The agent's id is cut from the end of the path again. In the first row SKILL.md is
  // harmless and comes first, and even that must not be left behind.
  const folder = join(WORKSPACE_DIR, 'memory/agent-self', hire('Pell'))
  const install = () => installSkill(folder.replace(/.*[\\/]/, ''), 'skill-catalog', skill(id, files), [])
  expect(install).toThrow('Path escapes the skill folder.')
  expect(existsSync(folder)).toBe(false)
})

test('an installed skill is read, replaced and removed in the workspace as it lies now', async () => {
  const files = { 'SKILL.md': 'One', 'old.md': '' }
  installSkill(mira, 'skill-catalog', skill('a/b/pdf', files), [])
  installSkill(mira, 'skill-catalog', skill('a/b/pdf', { 'SKILL.md': 'Two' }), [])
  // The stored folder is made wrong on purpose. What is listed, read and removed below must be
  // worked out from where the workspace is now, as if it had been moved since.
  db.run("UPDATE installed_skills SET install_dir = '/former/place'")
  const [installed] = await request('skills:list')
  const dir = join(WORKSPACE_DIR, 'memory/agent-self', mira, 'skills/skill-catalog/a_b/pdf')
  expect(installed).toMatchObject({ skillId: 'a/b/pdf', installDir: dir })
  // The second installation replaces the first as a whole: 'old.md' isn't carried over into the
  // manifest.
  expect(JSON.parse(readFileSync(join(dir, 'manifest.json'), 'utf8'))).toMatchObject({ files: ['SKILL.md'] })
  expect(await request('skills:readFile', mira, 'a/b/pdf', 'SKILL.md')).toBe('Two')
  // The file really exists, so the refusal below comes from its path and not from a file that is
  // missing.
  writeFileSync(join(dir, '../secret'), '')
  await expect(request('skills:readFile', mira, 'a/b/pdf', '../secret')).rejects.toThrow('escapes')
  expect(await request('skills:uninstall', mira, 'a/b/pdf')).toEqual({ removed: true, dir })
  // Removing a skill twice is no failure. The answer just tells that there was nothing to remove.
  expect(await request('skills:uninstall', mira, 'a/b/pdf')).toEqual({ removed: false })
  expect([existsSync(dir), listInstalledSkills()]).toEqual([false, []])
})

test('skills whose names have no Latin letters keep their own folders, also those installed before that', () => {
  const textsOf = () =>
    listInstalledSkills(mira).map(({ installDir }) => readFileSync(join(installDir, 'SKILL.md'), 'utf8'))
  const { installDir: letters } = installSkill(
    mira,
    'local-folder',
    skill('手紙', { 'SKILL.md': 'Letters' }),
    [],
  )
  // This is the folder name that comes from putting an underscore for each letter that isn't
  // Latin. 手紙 and 請求 would both get it, and the second would overwrite the first.
  const former = join(letters, '../__')
  renameSync(letters, former)
  installSkill(mira, 'local-folder', skill('請求', { 'SKILL.md': 'Bills' }), [])
  expect(textsOf()).toEqual(['Bills', 'Letters'])
  const again = installSkill(mira, 'local-folder', skill('手紙', { 'SKILL.md': 'New letters' }), [])
  // The skill stays in the folder that it already has, although a new one would get another. Being
  // installed again also moves it to the front, as the list begins with the latest.
  expect([again.installDir, ...textsOf()]).toEqual([former, 'New letters', 'Bills'])
})

test('a skill of an earlier version isn’t followed with the guidance of one that has taken its folder', () => {
  const { installDir } = installSkill(mira, 'local-folder', skill('price list', { 'SKILL.md': 'Old' }), [])
  // Puts the skill where the next one will be installed. Its row still says 'price list', so
  // afterwards two rows would lead to one folder, and both names fit the task.
  renameSync(installDir, join(installDir, '../price_list'))
  const slugs = () => buildSkillPromptLayers(mira, 'Write the price list').matchedSlugs
  expect(slugs()).toEqual(['price list'])
  installSkill(mira, 'local-folder', skill('price_list', { 'SKILL.md': 'New' }), [])
  expect(slugs()).toEqual(['price_list'])
})

test('a long wish is also looked for by its first words', () => {
  // One word at a time is dropped from the end until two are left, since a single word would find
  // too much. A wish of two words is therefore looked for only as it is.
  expect(shorterQueries('fill in pdf forms')).toEqual(['fill in pdf forms', 'fill in pdf', 'fill in'])
  expect(shorterQueries('pdf forms')).toEqual(['pdf forms'])
})

test('what was found waits until the user has decided, and what was there before settles nothing', async () => {
  const commit = skills.push('a/lamps', { 'alt-texts/SKILL.md': 'Say it.', 'captions/SKILL.md': 'Write it.' })
  skills.push('gone/files', {})
  skills.listed.push({ id: 'gone/files/alt-texts' }, { id: 'a/lamps/alt-texts' }, { id: 'a/lamps/captions' })
  skills.audits.set('a/lamps/alt-texts', [{ provider: 'Ferrow', status: 'pass', riskLevel: 'low' }])
  // Juno has the skill before the search. The candidate is therefore marked as a duplicate below,
  // but it still waits for a decision.
  await request('skills:install', hire('Juno'), 'skill-catalog', 'a/lamps/alt-texts')

  const found = await runSkillAcquisition('s', 'alt texts', 'Mira')
  expect(found.announcement).toMatch(
    /^I've put 1 skill candidate for "alt texts" in Approvals \(triage: track-a\)\./,
  )
  // The listed skill of 'gone/files' can't be offered, since its repository has no files. An array
  // must also match in length here, so this proves that there is just one candidate.
  expect(found.candidates).toMatchObject([
    { id: 'a/lamps/alt-texts', pinnedCommit: commit, duplicate: true, audits: [{ provider: 'Ferrow' }] },
  ])
  expect(listChiefMessages('s')).toMatchObject([
    { content: found.announcement, event: { type: 'acquisition', id: found.acquisitionSetId } },
  ])
  expect(await request('approvals:pendingCount')).toBe(1)

  // The repository moves on between the offer and the decision. Installing at the offered commit
  // must still give the text that the user was shown.
  skills.push('a/lamps', { 'alt-texts/SKILL.md': 'Something else.' })
  await request('skills:install', mira, 'skill-catalog', 'a/lamps/alt-texts', commit)
  expect(await request('skills:readFile', mira, 'a/lamps/alt-texts', 'SKILL.md')).toBe('Say it.')
  expect(await request('approvals:list')).toMatchObject([
    { kind: 'skill-acquisition', pending: false, outcome: 'Installed' },
  ])
  // A decision stays made: removing the skill later doesn't put the candidate back among those
  // that wait.
  await request('skills:uninstall', mira, 'a/lamps/alt-texts')
  expect(await request('approvals:pendingCount')).toBe(0)
})

test('a skill that only a deleted agent had is new again', async () => {
  skills.push('b/lamps', { 'dimming/SKILL.md': 'Dim it.' })
  skills.listed.push({ id: 'b/lamps/dimming' })
  const gone = hire('Rune')
  await request('skills:install', gone, 'skill-catalog', 'b/lamps/dimming')
  deleteAgent(gone)
  expect((await runSkillAcquisition('s', 'dimming')).candidates).toMatchObject([{ duplicate: false }])
})

test('a search that fails says so, and one that is stopped leaves nothing behind', async () => {
  // The status is a success and only the body is wrong, as with a network that answers everything
  // with its sign-in page.
  skills.now.catalogue = () => new Response('<html>Sign in</html>')
  const failed = await runSkillAcquisition('s', 'spread sheets')
  expect(failed.triage).toMatchObject({ route: 'track-b', reason: 'the skill catalog could not be searched' })
  expect(failed.announcement).toMatch(
    /\(triage: track-b\)\. The skill catalogue sent an answer that can't be read/,
  )
  // The user's own folder is searched even while the catalogue fails. The skill in it is offered,
  // and the announcement still tells of the failure.
  mkdirSync(join(WORKSPACE_DIR, 'config/local-skills/captions'), { recursive: true })
  writeFileSync(join(WORKSPACE_DIR, 'config/local-skills/captions/SKILL.md'), 'Write it.')
  const own = await runSkillAcquisition('s', 'captions')
  expect(own.candidates).toMatchObject([{ id: 'captions', sourceName: 'local-folder' }])
  expect(own.announcement).toContain("can't be read")

  // This answer never comes, so only the time limit can end the search. The query is a new one, so
  // no answer kept from before can serve it.
  skills.now.catalogue = () => new Promise(() => {})
  const late = await runSkillAcquisition('s', 'slow spreads', null, { searchMs: 1500 })
  expect(late.triage.problem).toMatch(/^The search has ended after a minute/)

  const stop = new AbortController()
  const search = runSkillAcquisition('s', 'slower spreads', null, { signal: stop.signal })
  setTimeout(() => stop.abort(), 50)
  await expect(search).rejects.toHaveProperty('name', 'AbortError')
  // The three messages are from the failed search, the one in the local folder and the late one.
  // The stopped search has added none.
  expect(listChiefMessages('s')).toHaveLength(3)
})
