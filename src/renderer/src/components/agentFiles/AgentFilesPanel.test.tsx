/*
 * These tests follow an agent's files between editor and disk: creating, saving, reloading,
 * leaving and coming back. The disk is a plain object keyed by `agent/file`, which a test changes
 * directly to play another writer. Reads and writes go through a stubbed bridge with the same
 * refusals that the panel has to cope with, and the panel is worked through its registered
 * controls. Each test starts with `mira` and `Soul.md` open, whether or not that file exists.
 */
import { act } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { FILE_CHANGED, NO_SUCH_FILE } from '../../../../contract/agents.ts'
import type { Agent } from '../../../../contract/index.ts'
import { getControl } from '../../../shared/index.ts'
import { render } from '../../../shared/testing.tsx'
import { AgentFilesPanel } from './AgentFilesPanel.tsx'

afterEach(() => vi.unstubAllGlobals())

const agent = (id: string) => ({ id, name: id }) as Agent

/** Shows the panel with these files on a disk, which refuses what the real one refuses. */
async function open(disk: Record<string, string>) {
  const adminRead = vi.fn(async (id: string, file: string) => {
    const text = disk[`${id}/${file}`]
    if (text === undefined) throw new Error(`${NO_SUCH_FILE}: ${file}`)
    return text
  })
  // The baseline is the text that the writer believes to be on the disk, with null for a file that
  // isn't there. A save from `null` thus creates a file, but is refused once somebody else has
  // made it.
  const adminWrite = vi.fn(async (id: string, file: string, text: string, baseline: string | null) => {
    if ((disk[`${id}/${file}`] ?? null) !== baseline) throw new Error(`${FILE_CHANGED}: "${file}" changed`)
    disk[`${id}/${file}`] = text
  })
  vi.stubGlobal('tavik', { agentFiles: { adminRead, adminWrite } })
  const { page, rerender, unmount } = await render(<AgentFilesPanel agent={agent('mira')} C={{}} />)
  return {
    adminRead,
    adminWrite,
    alert: () => page.querySelector('[role=alert]')?.textContent ?? null,
    isSaved: () => page.querySelector('[role=status]') !== null,
    isChanged: () => page.textContent?.includes('UNSAVED CHANGES'),
    waiting: () => page.querySelector('[title="Not saved"]')?.textContent,
    close: unmount,
    // Gives the same mounted panel another agent, so that its state has to follow; `close` and a
    // new `open` start with a fresh one.
    show: (id: string) => rerender(<AgentFilesPanel agent={agent(id)} C={{}} />),
  }
}

/**
 * Waits for what the control's handler returns, so reads and saves are over when it resolves,
 * unless the test holds their promise back.
 */
const invoke = (id: string, input?: unknown) => act(async () => getControl(`settings.${id}`)?.invoke(input))
const type = (text: string) => invoke('agent-file-content', text)
const shown = () => getControl('settings.agent-file-content')?.readState()
const setAside = () => getControl('settings.agent-file-set-aside')?.readState()

test('a missing file is made by saving, unless it has appeared meanwhile', async () => {
  const disk: Record<string, string> = {}
  const { alert, isChanged } = await open(disk)
  expect([shown(), alert()]).toEqual(['', 'Soul.md is not on disk. Saving will create it.'])
  expect(isChanged()).toBe(false)
  await type('Calm.')
  await invoke('save-3')
  // The second save must go from the text that the first one wrote. With null as its baseline
  // again, the disk, which now holds `Calm.`, would refuse it.
  await invoke('save-3')
  expect([disk['mira/Soul.md'], alert(), isChanged()]).toEqual(['Calm.', null, false])

  await invoke('agent-file-tab.Learn.md')
  // The tab was opened while the file was missing, so the save still expects nothing there. It has
  // to fail and leave this text as it is.
  disk['mira/Learn.md'] = 'by HR'
  await act(() => expect(getControl('settings.save-3')?.invoke()).rejects.toThrow('changed on disk'))
  expect(disk['mira/Learn.md']).toBe('by HR')
})

test('reloading sets the user’s text aside', async () => {
  const disk = { 'mira/Soul.md': 'one' }
  await open(disk)
  await type('mine')
  // Nothing has changed on the disk, yet what was typed is kept: a reload alone is reason enough.
  await invoke('reload-2')
  expect([shown(), setAside()]).toEqual(['one', 'mine'])
  await invoke('agent-file-discard')

  await type('mine')
  disk['mira/Soul.md'] = 'theirs'
  await invoke('reload-2')
  expect([shown(), setAside()]).toEqual(['theirs', 'mine'])
  await type('mine again')
  disk['mira/Soul.md'] = 'theirs again'
  await invoke('reload-2')
  // A second reload adds to what is set aside, after an empty line, instead of replacing it.
  expect([shown(), setAside()]).toEqual(['theirs again', 'mine\n\nmine again'])
  await invoke('agent-file-discard')
  expect(setAside()).toBeUndefined()
})

test('a file with Windows line ends keeps them', async () => {
  const disk = { 'mira/Soul.md': 'one\r\ntwo\r\n' }
  const { isChanged } = await open(disk)
  // A real change first, and then back to the text as read. The editor works with `\n` alone, so
  // the comparison mustn't take the missing `\r` for an edit.
  await type('one\ntwo\n!')
  await type('one\ntwo\n')
  expect(isChanged()).toBe(false)
  await type('one\n2\n')
  await invoke('save-3')
  expect([disk['mira/Soul.md'], isChanged()]).toEqual(['one\r\n2\r\n', false])
})

test('what was not saved is in the editor again when the user comes back to its file', async () => {
  const disk = { 'ada/Soul.md': 'one', 'ada/Learn.md': 'two' }
  const first = await open(disk)
  const { show, isChanged, waiting } = first
  await show('ada')
  await type('mine')
  await invoke('agent-file-tab.Learn.md')
  // The dot marks a file left with unsaved text. The open one has `UNSAVED CHANGES` instead, so
  // `waiting` finds nothing when Soul is open again below.
  expect([shown(), isChanged(), waiting()]).toEqual(['two', false, 'Soul •'])
  await show('mira')
  await show('ada')
  await invoke('agent-file-tab.Soul.md')
  expect([shown(), isChanged(), waiting()]).toEqual(['mine', true, undefined])

  await first.close()
  // The draft outlives the panel, but it was written on top of `one`. As the disk now differs, the
  // new text is shown and the draft is set aside instead of covering it.
  disk['ada/Soul.md'] = 'theirs'
  const { show: showAgain, isSaved } = await open(disk)
  await showAgain('ada')
  expect([shown(), setAside()]).toEqual(['theirs', 'mine'])

  await type('mine, and more')
  await invoke('save-3')
  expect([setAside(), isSaved()]).toEqual([undefined, true])
  await invoke('agent-file-tab.Learn.md')
  await invoke('agent-file-tab.Soul.md')
  expect([shown(), setAside(), isSaved()]).toEqual(['mine, and more', undefined, false])
})

test('an answer for a file that was left, or a save that ends late, changes nothing else', async () => {
  const { adminRead, adminWrite, show, isChanged } = await open({
    'mira/Soul.md': 'soul',
    'mira/Skills.md': 'skills',
    'otto/Skills.md': 'his skills',
  })
  const late = Promise.withResolvers<string>()
  adminRead.mockReturnValueOnce(late.promise)
  // Not awaited, since its read stays open until `late` is resolved, after the user has gone on to
  // Skills.
  const left = invoke('agent-file-tab.Learn.md')
  await invoke('agent-file-tab.Skills.md')
  late.resolve('learn')
  await left
  expect(shown()).toBe('skills')
  await show('otto')
  expect(shown()).toBe('his skills')

  const written = Promise.withResolvers<void>()
  adminWrite.mockReturnValueOnce(written.promise)
  await type('saved')
  const saving = invoke('save-3')
  await type('saved, and typed on')
  written.resolve()
  await saving
  // The save covers only `saved`. What was typed while it ran stays in the editor and still counts
  // as unsaved.
  expect([shown(), isChanged()]).toEqual(['saved, and typed on', true])
})
