/*
 * Tests the mirror with real files in temporary folders, driven by the same messages that the page
 * sends; the folder dialog is given its answers. Before each test the agents, findings and vault
 * preferences are cleared, and a new vault is picked for one agent, Ada. The helpers look up the
 * variable for the vault when they are called, so a test that moves or replaces the vault must
 * assign the new path to it. Most checks compare the counts that a pass returns with the texts
 * found on both sides.
 */
import '../../frame/storage/testing.ts'

import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { dialog } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import { DEFAULT_WS_ID, db, setAppPref, WORKSPACE_DIR } from '../../frame/storage/index.ts'
import {
  agentFolderPath,
  createAgent,
  deleteAgent,
  listAgents,
  readAgentFile,
  scaffoldAgentFolder,
  takeVaultDirty,
  updateAgent,
  writeAgentFile,
  writeGlobalMemory,
} from '../../records/agents/index.ts'
import { registerFindingHandlers } from '../../records/governance/index.ts'
import { noteRestored, registerVaultHandlers } from './index.ts'
import { syncIfDirty } from './sync.ts'

registerVaultHandlers()
registerFindingHandlers()
const choose = vi.spyOn(dialog, 'showOpenDialog')

let vault = ''
let ada = ''
const pick = (path: string) => {
  // Answers one dialog only, so each pick must queue its own path.
  choose.mockResolvedValueOnce({ canceled: false, filePaths: [path] })
  return request('vault:pick')
}
const sync = () => request('vault:sync')
const add = (name: string) => createAgent({ workspaceId: DEFAULT_WS_ID, name, icon: '', color: '' }).id
const inVault = (path: string) => join(vault, 'DuvevOV', path)
const read = (path: string) => readFileSync(inVault(path), 'utf8')
const write = (path: string, text: string) => {
  mkdirSync(dirname(inVault(path)), { recursive: true })
  writeFileSync(inVault(path), text)
}
const notices = async () => (await request('vault:listConflicts')).map(({ title }) => title)

beforeEach(async () => {
  // The owner's id outlives the tests. Findings are deleted because several tests compare the
  // whole list of notices.
  db.exec(
    "DELETE FROM app_prefs WHERE key LIKE 'vault%' AND key <> 'vault_owner'; DELETE FROM system_findings",
  )
  for (const { id } of listAgents(DEFAULT_WS_ID)) deleteAgent(id)
  vault = mkdtempSync(join(tmpdir(), 'duvevov-vault-'))
  ada = add('Ada')
  writeGlobalMemory('Seven otters')
  await pick(vault)
})
// Removes only the folder that the variable names last. A test that leaves another one behind has
// to remove or rename it itself.
afterEach(() => rmSync(vault, { recursive: true, force: true }))

test('agents’ files go to the vault, edits come back, and nothing new writes nothing', async () => {
  expect(await sync()).toMatchObject({ ran: true, toVault: 6, toWorkspace: 0, conflicts: 0, errors: 0 })
  expect(read('GlobalMemory.md')).toBe('Seven otters')
  expect(read('DuvevOV.md')).toContain('[[DuvevOV/Ada/Ada|Ada]]')

  write('Ada/Soul.md', 'Speak like a sailor.')
  writeAgentFile(ada, 'Learn.md', 'Ask first.')
  rmSync(inVault('Ada/Memory.md'))
  write('Ada/Ada.md', 'My own index')
  // Learn.md goes out and the lost Memory.md is written again, which makes two to the vault;
  // Soul.md is the one that comes in. The user's own Ada.md is left as it is and isn't counted.
  expect(await sync()).toMatchObject({ toVault: 2, toWorkspace: 1, conflicts: 0 })
  expect(readAgentFile(ada, 'Soul.md')).toBe('Speak like a sailor.')
  expect([read('Ada/Learn.md'), read('Ada/Ada.md')]).toEqual(['Ask first.', 'My own index'])
  expect(existsSync(inVault('Ada/Memory.md'))).toBe(true)
  expect(await sync()).toMatchObject({ toVault: 0, toWorkspace: 0, conflicts: 0 })
})

test('the notes that link to others are kept up in a vault that comes back, and in one with a new name', async () => {
  await sync()
  const first = vault
  vault = mkdtempSync(join(tmpdir(), 'duvevov-vault-'))
  add('Ben')
  await pick(vault)
  await sync()
  // The variable is about to name the first vault again, so the clean-up after the test wouldn't
  // reach this one.
  rmSync(vault, { recursive: true })
  vault = `${first} renamed`
  renameSync(first, vault)
  await pick(vault)
  await sync()
  // Ben was added after the last pass over this vault. His link proves that the pass over the
  // other vault didn't make this index seem up to date.
  expect(read('DuvevOV.md')).toContain('[[DuvevOV/Ben/Ben|Ben]]')
})

test('what is changed while the vault is disconnected holds once the same one is back', async () => {
  await sync()
  await request('vault:clear')
  // Disconnecting keeps what both sides had in common. Each file has therefore changed on one side
  // only, and one goes each way without a conflict.
  writeAgentFile(ada, 'Soul.md', 'Own soul')
  write('Ada/Learn.md', 'Vault lesson')
  await pick(vault)
  expect(await sync()).toMatchObject({ toVault: 1, toWorkspace: 1, conflicts: 0 })
  expect([read('Ada/Soul.md'), readAgentFile(ada, 'Learn.md')]).toEqual(['Own soul', 'Vault lesson'])
})

test('a vault at another place has no agent take over a deleted one’s folder, nor an older text a newer one’s place', async () => {
  write('Ada/Soul.md', 'Swears')
  await sync()
  deleteAgent(ada)
  // The new agent has the name of the deleted one, whose folder still lies in the vault. It gets
  // “Ada (2)” instead, so “Swears” never reaches it.
  const successor = add('Ada')
  writeAgentFile(successor, 'Soul.md', 'Is polite')
  await sync()
  await request('vault:clear')
  writeAgentFile(successor, 'Soul.md', 'Is very polite')
  const first = vault
  vault = `${first} moved`
  renameSync(first, vault)
  await pick(vault)
  // The vault still holds the text of the last pass, “Is polite”. Though its path is new, only the
  // workspace has changed, so one file goes out and nothing conflicts.
  expect(await sync()).toMatchObject({ toVault: 1, toWorkspace: 0, conflicts: 0 })
  expect(readAgentFile(successor, 'Soul.md')).toBe('Is very polite')
  expect([read('Ada/Soul.md'), read('Ada (2)/Soul.md')]).toEqual(['Swears', 'Is very polite'])

  // An earlier copy of it can only be older.
  write('Ada (2)/Learn.md', 'Old lesson')
  writeAgentFile(successor, 'Learn.md', 'New lesson')
  const second = vault
  vault = `${first} copy`
  renameSync(second, vault)
  await pick(vault)
  expect(await sync()).toMatchObject({ toWorkspace: 0, conflicts: 1 })
  expect(readAgentFile(successor, 'Learn.md')).toBe('New lesson')
})

test('edited on both sides, both texts survive, and a notice names them once', async () => {
  await sync()
  write('Ada/Soul.md', 'Vault soul')
  writeAgentFile(ada, 'Soul.md', 'Own soul')
  write('Ada/Learn.md', 'Vault lesson')
  writeAgentFile(ada, 'Learn.md', 'Own lesson')
  rmSync(inVault('Ada/Skills.md'))
  writeAgentFile(ada, 'Skills.md', 'Juggles')
  // Soul.md and Learn.md were changed on both sides. Skills.md was deleted in the vault but
  // changed by the agent, which counts as the third conflict.
  expect(await sync()).toMatchObject({ conflicts: 3, errors: 0 })
  // The vault's text wins for Soul.md and the workspace's for Learn.md.
  expect([readAgentFile(ada, 'Soul.md'), read('Ada/Soul.md')]).toEqual(['Vault soul', 'Vault soul'])
  expect([readAgentFile(ada, 'Learn.md'), read('Ada/Learn.md')]).toEqual(['Own lesson', 'Own lesson'])
  expect(read('Ada/Skills.md')).toBe('Juggles')
  const kept = readdirSync(inVault('Ada')).filter(name => name.includes('.conflict-'))
  // Three conflicts leave two copies, as the deleted Skills.md had no text to keep. Each copy
  // holds the text that lost, so one comes from the vault and one from the workspace.
  expect(kept.map(name => read(`Ada/${name}`))).toEqual(['Vault lesson', 'Own soul'])
  expect((await notices()).toSorted()).toEqual([
    'Ada/Learn.md was edited in both places',
    'Ada/Skills.md was edited in both places',
    'Ada/Soul.md was edited in both places',
  ])
  // Both sides are equal now, so the same conflict isn't reported again.
  expect(await sync()).toMatchObject({ conflicts: 0 })
})

test('what was restored holds, and one notice says where the vault’s newer texts are', async () => {
  await sync()
  const soul = readAgentFile(ada, 'Soul.md')
  for (const name of ['Soul', 'Learn']) write(`Ada/${name}.md`, `Newer ${name}`)
  // This must follow the first pass, because a pass without failures ends the restored state.
  noteRestored()
  // Both newer notes give way, though a vault's Soul.md would otherwise win. They are reported as
  // kept notes, so they don't count as conflicts.
  expect(await sync()).toMatchObject({ conflicts: 0, toWorkspace: 0, toVault: 2 })
  expect([readAgentFile(ada, 'Soul.md'), read('Ada/Soul.md')]).toEqual([soul, soul])
  const kept = readdirSync(inVault('Ada')).filter(name => name.includes('.conflict-'))
  expect(kept.map(name => read(`Ada/${name}`))).toEqual(['Newer Learn', 'Newer Soul'])
  const [notice, ...others] = await request('vault:listConflicts')
  expect(others).toEqual([])
  for (const name of kept) expect(notice?.contentMd).toContain(join('DuvevOV/Ada', name))

  // The pass before has ended the restored state, so an edit in the vault comes in again.
  write('Ada/Soul.md', 'My own')
  expect(await sync()).toMatchObject({ toWorkspace: 1 })
})

test('an emptied note is written anew, and takes nothing from its agent', async () => {
  writeAgentFile(ada, 'Soul.md', 'Speak like a sailor.')
  await sync()
  write('Ada/Soul.md', '')
  // A note of nothing but null characters counts as emptied too, even when the agent's own file
  // has changed meanwhile.
  write('Ada/Learn.md', '\0'.repeat(100))
  writeAgentFile(ada, 'Learn.md', 'Ask first.')
  expect(await sync()).toMatchObject({ toWorkspace: 0, errors: 0 })
  expect([readAgentFile(ada, 'Soul.md'), read('Ada/Soul.md')]).toEqual(Array(2).fill('Speak like a sailor.'))
  expect([readAgentFile(ada, 'Learn.md'), read('Ada/Learn.md')]).toEqual(Array(2).fill('Ask first.'))
})

test('a file that was lost and begins anew is brought back from the vault', async () => {
  writeAgentFile(ada, 'Learn.md', 'Ask first.')
  await sync()
  rmSync(agentFolderPath(ada), { recursive: true })
  mkdirSync(agentFolderPath(ada))
  // The folder now holds only the texts of a new agent. The pass knows those, so it takes Learn.md
  // for lost and not for an edit that should replace “Ask first.” in the vault.
  scaffoldAgentFolder(ada, 'Ada')
  expect(await sync()).toMatchObject({ toVault: 0, toWorkspace: 1, conflicts: 0 })
  expect([readAgentFile(ada, 'Learn.md'), read('Ada/Learn.md')]).toEqual(['Ask first.', 'Ask first.'])
})

test('a conflict that can’t be settled keeps one copy, however often it is tried', async () => {
  await sync()
  write('Ada/Learn.md', 'Vault lesson')
  writeAgentFile(ada, 'Learn.md', 'Own lesson')
  // The vault's copy can be read but not replaced, so the pass fails after it has seen the
  // conflict.
  chmodSync(inVault('Ada/Learn.md'), 0o400)
  const refused = { errors: 1, conflicts: 0, problem: expect.stringContaining('permissions') }
  // Root may write in spite of the file's mode, so the refusal can't be tested there. Where getuid
  // doesn't exist, the check runs.
  if (process.getuid?.() !== 0) {
    expect(await sync()).toMatchObject(refused)
    expect(await sync()).toMatchObject(refused)
  }
  chmodSync(inVault('Ada/Learn.md'), 0o600)
  expect(await sync()).toMatchObject({ errors: 0, conflicts: 1 })
  // The refused tries must not leave copies of their own beside the one of the pass that succeeds.
  expect(readdirSync(inVault('Ada')).filter(name => name.includes('.conflict-'))).toHaveLength(1)
})

test('an agent’s folder follows its name; that of a deleted one stays, and nobody gets it', async () => {
  await sync()
  updateAgent(ada, { name: 'Ada Lovelace' })
  await sync()
  expect(existsSync(inVault('Ada'))).toBe(false)
  // The index note is named after the agent, so the old one must not stay behind in the renamed
  // folder.
  expect(existsSync(inVault('Ada Lovelace/Ada.md'))).toBe(false)
  expect(read('Ada Lovelace/Ada Lovelace.md')).toContain('[[DuvevOV/Ada Lovelace/Soul|Soul]]')
  write('Ada Lovelace/Poem.md', 'Mine')
  deleteAgent(ada)
  add('Ada Lovelace')
  await sync()
  // The folder of the deleted agent gets a note about it and keeps what the user wrote. The new
  // agent of the same name goes to “Ada Lovelace (2)”.
  expect(read('Ada Lovelace/_AGENT_DELETED.md')).toContain('**Ada Lovelace** was deleted')
  expect(read('Ada Lovelace/Poem.md')).toBe('Mine')
  expect(existsSync(inVault('Ada Lovelace (2)/Soul.md'))).toBe(true)
})

test('a vault belongs to one workspace, also once that is disconnected', async () => {
  await request('vault:clear')
  // The folder was marked with the former id when the vault was first picked, so this workspace is
  // now a stranger to it.
  setAppPref('vault_owner', 'another')
  await expect(pick(vault)).rejects.toThrow('rename or delete that folder')
  // The refused claim threw before the path was stored, so the vault is still disconnected.
  expect(await request('vault:getStatus')).toMatchObject({ path: '' })
  rmSync(inVault(''), { recursive: true })
  await pick(vault)
  expect(await sync()).toMatchObject({ ran: true, toVault: 6 })
  // With the parent folder as the vault, the mirror's folder would be the workspace itself.
  await expect(pick(dirname(WORKSPACE_DIR))).rejects.toThrow('is your workspace itself')
})

test('a copy of the workspace leaves the vault alone while the other is in use, and a restored one until told', async () => {
  await sync()
  const [owner] = read('.duvevov-workspace').split('\n')
  const other = join(vault, 'Other workspace')
  const database = join(other, 'workspace/duvevov.db')
  mkdirSync(dirname(database), { recursive: true })
  // Even an empty database file is enough for the other workspace to count as being in use.
  writeFileSync(database, '')
  // The marker holds the owner's id in its first line and the folder of the workspace that mirrors
  // in its second. The id stays the same here, as it would in a copied workspace.
  const leave = () => write('.duvevov-workspace', `${owner}\n${other}`)
  leave()
  writeAgentFile(ada, 'Learn.md', 'Of January')
  await expect(sync()).rejects.toThrow(`The workspace in ${other} mirrors`)
  await expect(pick(vault)).rejects.toThrow(`The workspace in ${other} mirrors`)
  expect(read('Ada/Learn.md')).not.toContain('January')

  mkdirSync(join(other, '.arrival'))
  // With this file the other workspace no longer holds the vault, so the pass runs and brings
  // Learn.md, which had been held back.
  writeFileSync(join(other, '.arrival/left.json'), '{}')
  expect(await sync()).toMatchObject({ ran: true, toVault: 1 })

  // A restored workspace is refused whether the marker names another folder or none at all.
  // Picking the vault again is what permits it, and the pass that follows ends the restored state,
  // so each round must note it anew.
  for (const unnamed of [false, true]) {
    if (unnamed) write('.duvevov-workspace', owner ?? '')
    else leave()
    noteRestored()
    await expect(sync()).rejects.toThrow('was restored from a backup')
    await pick(vault)
    expect(await sync()).toMatchObject({ ran: true })
  }

  leave()
  rmSync(join(other, '.arrival'), { recursive: true })
  await expect(sync()).rejects.toThrow(`The workspace in ${other} mirrors`)
  // The user has moved this workspace by hand, and a new one has begun where it was.
  const begun = new DatabaseSync(database)
  // The database can now be read and holds no owner's id, so it no longer counts as the workspace
  // that this vault belongs to.
  begun.exec('CREATE TABLE app_prefs (key, value)')
  begun.close()
  expect(await sync()).toMatchObject({ ran: true })
})

test('a vault that is gone is left alone', async () => {
  rmSync(vault, { recursive: true })
  expect(await sync()).toMatchObject({ ran: false, reason: 'vault-missing' })
  // A pass must not create the folder anew, for instance where a drive isn't connected.
  expect(existsSync(vault)).toBe(false)
  expect(await request('vault:getStatus')).toMatchObject({ path: vault, exists: false })
})

test('User.md is mirrored only while the user wants it, and they read where copies stay', async () => {
  writeFileSync(join(agentFolderPath(ada), 'User.md'), 'Likes otters')
  await request('vault:setIncludeUserMd', true)
  await sync()
  expect(read('Ada/User.md')).toBe('Likes otters')
  // This goes from on to off twice, but the second time finds the first notice still open and adds
  // none.
  for (const on of [false, true, false]) await request('vault:setIncludeUserMd', on)
  expect(await notices()).toEqual(['User.md is no longer synced, but stays in your vault'])
  writeFileSync(join(agentFolderPath(ada), 'User.md'), 'Likes cats')
  await sync()
  expect(read('Ada/User.md')).toBe('Likes otters')
})

test('what changes while a pass is under way isn’t forgotten', async () => {
  // Setting up the test has already marked files as changed. Without this, the first call would do
  // a pass.
  takeVaultDirty()
  expect(await syncIfDirty()).toBe(false)
  writeAgentFile(ada, 'Learn.md', 'One')
  // Not awaited on purpose: it takes the mark and starts a pass, and the next write sets the mark
  // again while that pass is under way.
  const first = syncIfDirty()
  writeAgentFile(ada, 'Learn.md', 'Two')
  // The entries are evaluated in order. The second call finds a pass running, puts the mark back
  // and returns false; then the first ends, and the third takes the mark and does a pass of its
  // own.
  expect([await syncIfDirty(), await first, await syncIfDirty()]).toEqual([false, true, true])
  expect(read('Ada/Learn.md')).toBe('Two')
})
