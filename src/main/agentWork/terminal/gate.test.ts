/*
 * Sends the terminal's requests to the registered handlers and lets real commands run in a
 * temporary folder. Most proofs are files: a command would create "done", and the test looks
 * whether it is there. The system's dialog is replaced by a spy whose answer each test can choose.
 * The storage import stands first, so that it is evaluated before the modules that use storage.
 */
import '../../frame/storage/testing.ts'

import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { dialog } from 'electron'
import { beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import type { AppPermission, TerminalRequest, TerminalResult } from '../../../contract/index.ts'
import { setComputerUseEnabled } from '../../frame/settings/index.ts'
import { DEFAULT_WS_ID } from '../../frame/storage/index.ts'
import { createAgent, updateAgent } from '../../records/agents/index.ts'
import { registerTerminalHandlers } from './index.ts'
import { runCommand } from './runCommand.ts'

registerTerminalHandlers()

/**
 * A signal that nobody aborts, so commands started with it end by themselves or by a limit.
 */
const never = new AbortController().signal

/**
 * The dialog answers with the index of the button that was pressed.
 */
const [RUN, DECLINE] = [0, 1]
const question = vi.spyOn(dialog, 'showMessageBox')

let cwd: string
beforeEach(() => {
  // Drops the calls and answers of the test before. Unless a test says otherwise, the user agrees.
  question.mockReset().mockResolvedValue({ response: RUN, checkboxChecked: false })
  setComputerUseEnabled(true)
  // A new folder each time, so a "done" from one test can't be taken for that of another.
  cwd = mkdtempSync(join(tmpdir(), 'terminal-'))
})

function ask(command: string, access: Partial<AppPermission> = {}): Promise<TerminalResult> {
  return request('terminal:run', requested(command, access))
}

/**
 * Creates a new agent on each call, with a single permission: full access without approval, except
 * for what `access` overrides.
 */
function requested(command: string, access: Partial<AppPermission>): TerminalRequest {
  const permission = {
    bundleId: 'com.apple.Terminal',
    accessLevel: 'full',
    requiresApproval: false,
    ...access,
  }
  const { id: agentId } = createAgent({
    workspaceId: DEFAULT_WS_ID,
    name: 'Ada',
    icon: '',
    color: '',
    appPermissions: [permission as AppPermission],
  })
  return { agentId, workspaceId: DEFAULT_WS_ID, command, cwd }
}

/**
 * Sends a different command along with the id. It must be ignored, so the file "another" may never
 * appear.
 */
const approve = (auditId: string) => request('terminal:approve', requested('touch another', {}), auditId)
const audited = async (id: string) =>
  (await request('terminal:audit', DEFAULT_WS_ID)).find(row => row.id === id)

test('what only reads runs at once, privileges are refused, and the rest waits', async () => {
  expect(await ask('echo hello')).toMatchObject({ outcome: 'executed', stdout: 'hello\n', exitCode: 0 })
  // The forbidden word stands behind a harmless command, so looking at the start of the line
  // wouldn't be enough.
  const refused = await ask('cd /; sudo ls')
  expect(refused).toMatchObject({ reason: expect.stringContaining("'sudo' is permanently blocked") })
  expect(await audited(refused.auditId)).toMatchObject({ outcome: 'blocked', classification: 'forbidden' })
  expect(await ask('rm -rf build')).toMatchObject({
    outcome: 'requires_approval',
    verbatimCommand: 'rm -rf build',
    explanation:
      'This command permanently deletes files or directories. Review it carefully before approving.',
  })
  expect(await ask('ls', { requiresApproval: true })).toMatchObject({ outcome: 'requires_approval' })
  // Read access suffices for a command classified as safe, but "make all" is refused outright and
  // doesn't even wait for approval.
  expect(await ask('ls', { accessLevel: 'read' })).toMatchObject({ outcome: 'executed' })
  expect(await ask('make all', { accessLevel: 'read' })).toMatchObject({ outcome: 'blocked' })
})

test('an approved command runs once, as it was asked for, and its approval is kept before it begins', async () => {
  // The loop keeps the command running until the test writes the file "end", which leaves time to
  // look at the audit row meanwhile.
  const { auditId } = await ask('echo x >> done; until [ -e end ]; do sleep 0.1; done')
  // Not awaited, so that the second approval arrives while the first is still being dealt with.
  const first = approve(auditId)
  const second = await approve(auditId)
  expect(second.outcome).toBe('blocked')
  const begun = { outcome: 'approved_and_executed', approved_by_user: 1, exit_code: null }
  // The approval is already stored while the exit code is still null.
  await expect.poll(() => audited(auditId)).toMatchObject(begun)
  writeFileSync(join(cwd, 'end'), '')
  expect(await first).toMatchObject({ outcome: 'executed', exitCode: 0 })
  // Declining comes too late here and must leave the row as it is.
  await request('terminal:decline', auditId)
  expect(await audited(auditId)).toMatchObject({ outcome: 'approved_and_executed', exit_code: 0 })
  // A second run would have added another line.
  expect(readFileSync(join(cwd, 'done'), 'utf8')).toBe('x\n')
  expect(existsSync(join(cwd, 'another'))).toBe(false)
})

test('only the user lets a command run, who sees it whole', async () => {
  // U+202E makes the text after it appear from right to left, so the user could read another
  // command than the one that runs. The question has to show its code instead.
  const { auditId } = await ask('touch done\n\u202etxt.on')
  question.mockResolvedValue({ response: DECLINE, checkboxChecked: false })
  expect(await approve(auditId)).toMatchObject({ reason: expect.stringContaining('You declined') })
  const [{ detail }] = question.mock.lastCall as unknown as [{ detail: string }]
  expect(detail).toContain('    touch done\n    ‹U+202E›txt.on\n')
  question.mockResolvedValue({ response: RUN, checkboxChecked: false })
  // The user would agree now, but the command was declined before and no longer waits.
  expect(await approve(auditId)).toMatchObject({ outcome: 'blocked' })

  question.mockClear()
  const long = await ask(`touch done ${'x'.repeat(3000)}`)
  expect(await approve(long.auditId)).toMatchObject({ reason: expect.stringContaining('too long') })
  expect(question).not.toHaveBeenCalled()
  expect(existsSync(join(cwd, 'done'))).toBe(false)
})

test('a repository’s own programs don’t run unasked', async () => {
  // Calls runCommand directly, so that preparing the repository needs no approval.
  const git = (line: string) => runCommand(`git ${line}`, cwd, never)
  await git('init')
  // Git starts the program named here when it reads the status. The command still runs unasked,
  // but that program must not.
  await git("config core.fsmonitor 'touch done; false'")
  expect(await ask('git status')).toMatchObject({ outcome: 'executed', exitCode: 0 })
  expect(existsSync(join(cwd, 'done'))).toBe(false)
  // Any file can have a filter with any name, so filters can't be switched off in advance.
  await git("config filter.lamp.clean 'touch done; cat'")
  // The same folder needs no approval for a line without git.
  expect(await ask('ls')).toMatchObject({ outcome: 'executed' })
  expect(await ask('git status')).toMatchObject({
    outcome: 'requires_approval',
    explanation: expect.stringContaining('programs of its own'),
  })
})

test('nothing that was declined runs, nor anything while computer use is off', async () => {
  const { auditId } = await ask('touch done')
  setComputerUseEnabled(false)
  // A refusal of this kind doesn't use up the command, so it can still be declined below.
  expect(await approve(auditId)).toMatchObject({ reason: expect.stringContaining('still waits') })
  setComputerUseEnabled(true)
  await request('terminal:decline', auditId)
  expect(await approve(auditId)).toMatchObject({ outcome: 'blocked' })
  expect(existsSync(join(cwd, 'done'))).toBe(false)
})

test('a command that waits does not outlive the access of its agent', async () => {
  const waiting = requested('touch done', { bundleId: 'com.other', requiresApproval: true })
  // The app differs from the default one, so approval only works if its id was stored with the
  // command.
  const { auditId } = await request('terminal:run', { ...waiting, terminalBundleId: 'com.other' })
  const allow = (accessLevel: AppPermission['accessLevel']) =>
    updateAgent(waiting.agentId, {
      appPermissions: [{ bundleId: 'com.other', accessLevel, requiresApproval: true } as AppPermission],
    })
  allow('none')
  expect(await approve(auditId)).toMatchObject({
    outcome: 'blocked',
    reason: expect.stringMatching(/^Agent 'Ada' has no permission .* Nothing was run/),
  })
  // Read access isn't enough for "touch", which is classified as dangerous.
  allow('read')
  expect(await approve(auditId)).toMatchObject({ outcome: 'blocked' })
  expect(existsSync(join(cwd, 'done'))).toBe(false)
  // The command has stayed in waiting through both refusals, and runs once access is back.
  allow('full')
  expect(await approve(auditId)).toMatchObject({ outcome: 'executed', exitCode: 0 })
})

test('a command ends with all that it has started', async () => {
  // The part in brackets would write the file after a second, long after the limit of 0.3 seconds.
  const late = '(sleep 1; touch done) & sleep 5'
  expect(await runCommand(late, cwd, never, { timeLimitMs: 300 })).toMatchObject({
    exitCode: 1,
    stderr: expect.stringContaining('took over 0.3 seconds'),
  })
  // The shell itself ends at once here, and what it left in the background has to end too.
  expect(await runCommand('(sleep 1; touch done) & exit 3', cwd, never)).toMatchObject({ exitCode: 3 })
  // Longer than the second that a surviving process would need to write the file.
  await sleep(1200)
  expect(existsSync(join(cwd, 'done'))).toBe(false)
})

test('failures of any kind are exit codes with a text', async () => {
  // "yes" never stops writing, so only the limit on output can end it. What came before the limit
  // is kept.
  const much = await runCommand('yes', cwd, never)
  expect(much).toMatchObject({ exitCode: 1, stderr: expect.stringContaining('more than 2 MB') })
  expect(much.stdout).toHaveLength(2 * 1024 * 1024)
  const nowhere = await runCommand('ls', join(cwd, 'missing'), never)
  expect(nowhere).toMatchObject({ exitCode: 1, stderr: expect.stringContaining('doesn’t exist') })
  // Node refuses to start a process with a null character in its arguments. That must become a
  // result as well, not a rejection.
  expect(await runCommand('ls \0', cwd, never)).toMatchObject({ exitCode: 1 })
})
