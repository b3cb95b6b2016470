/*
 * Tests the Windows side of desktop access without Windows. The platform is made to read as win32,
 * and small scripts in one temporary folder stand where PowerShell, the registry tool and the UI
 * Automation helper are looked for. Calls go through the real adapter to these scripts, while
 * mouse and keyboard jobs end in `done` instead of moving anything. The folder and `done` are
 * shared, so a test puts its own programs in place first and empties the list before it reads the
 * whole of it.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { BrowserWindow } from '../../../../../test/electron.ts'
import type { JobName } from '../desk/program.ts'
import { getPlatformAdapter, locateWindow, resolveAppTarget } from '../index.ts'
import { parseAppId } from './adapter.ts'
import { stopUia } from './uia.ts'

/** What `robotjs` has been told to do. */
const done: [JobName, order: unknown][] = []
// The rest of the module stays real. `done` is touched only when a job arrives, so it doesn't
// matter that vitest runs this mock before the list exists.
vi.mock(import('../desk/index.ts'), async original => ({
  ...(await original()),
  // Every job is answered with the point 9, 9, where the tests click. Asking for the position
  // presses nothing and so isn't recorded.
  async atDesk(name: JobName, order: unknown, signal?: AbortSignal) {
    signal?.throwIfAborted()
    if (name !== 'position') done.push([name, order])
    return { x: 9, y: 9 } as never
  },
}))

const folder = mkdtempSync(join(tmpdir(), 'duvevov-powershell-'))
afterAll(() => rmSync(folder, { recursive: true }))
const powerShell = join(folder, 'System32/WindowsPowerShell/v1.0/powershell.exe')
// This also creates System32, into which later tests write reg.exe.
mkdirSync(dirname(powerShell), { recursive: true })
vi.stubEnv('SystemRoot', folder)
vi.spyOn(process, 'platform', 'get').mockReturnValue('win32')

/** Puts a program in the place of PowerShell. It has an answer for each script that contains certain words. */
function answers(byWords: Readonly<Record<string, unknown>>): void {
  // The script arrives as PowerShell's encoded command: base64 of UTF-16LE, in the last argument.
  // The first words that it contains decide the answer, so their order counts. A script without a
  // match ends with code 1, which is how `answers({})` makes every script fail.
  const program = `#!${process.execPath}
const script = Buffer.from(process.argv.at(-1), 'base64').toString('utf16le')
for (const [words, answer] of Object.entries(${JSON.stringify(byWords)})) {
  if (script.includes(words)) { console.log(JSON.stringify(answer)); process.exit() }
}
process.exit(1)`
  writeFileSync(powerShell, program, { mode: 0o755 })
}

const window = (pid: number, title: string) => ({
  ...{ processName: 'notepad', pid, title, visible: true },
  ...{ x: 10, y: 10, width: 300, height: 200 },
})

test('an application is found again after it was started anew', async () => {
  // The same name must lead to whichever process runs now: first to notepad:41, then to
  // notepad:42.
  for (const pid of [41, 42]) {
    answers({ '$found.Add': [window(pid, 'Müller')] })
    expect(await resolveAppTarget(' Notepad ')).toMatchObject({ ok: true, bundleId: `notepad:${pid}` })
  }
  expect(await locateWindow('notepad')).toMatchObject({
    found: true,
    window: { title: 'Müller' },
    displayIndex: 1,
  })
  // Process 42 still runs, but the name with its extension doesn't find it.
  expect(await resolveAppTarget('notepad.exe')).toMatchObject({ ok: false, tried: [expect.any(String)] })
})

// Each row has the name that is asked for, the process behind it and a title. Some titles are
// traps: a browser page is called “Word”, and one product name has a zero-width space in it.
test.each([
  ['Word', 'WINWORD', 'Letter to Ann - Word'],
  ['Microsoft Excel', 'EXCEL', 'Book1 - Excel'],
  ['PowerPoint', 'POWERPNT', 'Offer - PowerPoint'],
  ['Outlook', 'olk', 'Mail - Ada Byron - Outlook'],
  ['Edge', 'msedge', 'News and 2 more pages - Profile 1 - Microsoft\u200b Edge'],
  ['Google Chrome', 'chrome', 'Word - Google Chrome'],
  ['Firefox', 'firefox', 'News — Mozilla Firefox'],
  ['File Explorer', 'explorer', 'Letters - File Explorer'],
  ['Teams', 'ms-teams', 'Chat | Ann | Microsoft Teams'],
  ['Acrobat', 'Acrobat', 'Offer.pdf - Adobe Acrobat Reader (64-bit)'],
  ['Visual Studio Code', 'Code', 'main.ts - shop - Visual Studio Code'],
])('“%s” is found as %s, whose window is called “%s”', async (name, processName, title) => {
  // This window comes first in the list and its title mentions three of the names, yet it must not
  // be chosen, not even when it is the only one left.
  const other = window(7, 'Notes on Word, Excel, Edge')
  answers({ '$found.Add': [other, { ...window(41, title), processName }] })
  expect(await resolveAppTarget(name)).toMatchObject({ bundleId: `${processName}:41` })
  expect(await locateWindow(name)).toMatchObject({ found: true, window: { pid: 41 } })
  answers({ '$found.Add': [other] })
  expect(await locateWindow(name)).toMatchObject({ found: false })
})

test('only what is measured in front counts as brought there', async () => {
  const { activateTarget } = getPlatformAdapter()
  const front = { pid: 41, processName: 'notepad', title: '' }
  // Process 41 stays in front whatever is activated. The script reports success for 42 as well, so
  // only the measurement afterwards can show that it failed.
  answers({ '$script:target': { ok: true }, '$window = [TvkWindows]::GetForegroundWindow': front })
  expect(await activateTarget('notepad:41')).toEqual({ ok: true, measuredFrontmost: 'notepad:41' })
  expect(await activateTarget('notepad:42')).toMatchObject({
    ok: false,
    reason: "Activation of 'notepad:42' did not take: measured frontmost is 'notepad:41'",
  })
  answers({ '$script:target': { ok: false } })
  expect(await activateTarget('notepad:41')).toMatchObject({
    reason: expect.stringContaining('Click its window'),
  })
  answers({})
  expect(await activateTarget('notepad:41')).toMatchObject({
    reason: expect.stringContaining('script failed'),
  })
  expect(await activateTarget('notepad:0')).toMatchObject({ reason: 'Invalid appId: notepad:0' })
})

// The last colon divides the id, so a name may contain colons itself. An empty number and 0 are no
// process.
test('a target id is a name and the number of a process', () => {
  expect(['notepad', 'notepad:', 'notepad:0', 'my:app:77'].map(parseAppId)).toEqual([
    ...[null, null, null],
    { processName: 'my:app', pid: 77 },
  ])
})

test('a stop also counts while Windows tells whose window lies at the point', async () => {
  const bounds = { x: 0, y: 0, width: 99, height: 99 }
  // The window covers the point 9, 9, so Windows has to be asked whose window is on top there. The
  // stop comes while that question is open. Its answer, process 41, isn't ours and would let the
  // click go ahead.
  const ours = { isVisible: () => true, isMinimized: () => false, getBounds: () => bounds }
  vi.spyOn(BrowserWindow, 'getAllWindows').mockReturnValue([ours] as never)
  answers({ '[TvkWindows]::At': { pid: 41 } })
  const stop = new AbortController()
  const click = getPlatformAdapter().dispatchClick(9, 9, 'left', 1, stop.signal)
  stop.abort(new Error('STOP'))
  await expect(click).rejects.toThrow('STOP')
})

test.each([
  ['0', 'left', 'right'],
  ['1', 'right', 'left'],
])('with SwapMouseButtons at %s, a click presses the %s button', async (swapped, left, right) => {
  // The key and the value's name are the second and fourth arguments. For any other question the
  // script prints nothing and fails.
  const script = `[ "$2 $4" = 'HKCU\\Control Panel\\Mouse SwapMouseButtons' ]`
  const registry = `#!/bin/sh\n${script} && echo '    SwapMouseButtons    REG_SZ    ${swapped}'`
  writeFileSync(join(folder, 'System32/reg.exe'), registry, { mode: 0o755 })
  done.length = 0
  const adapter = getPlatformAdapter()
  for (const button of ['left', 'right', 'middle'] as const) {
    await adapter.dispatchClick(9, 9, button, 1)
  }
  await adapter.dispatchDrag(9, 9, 20, 20)
  const buttons = done.map(([, order]) => (order as { readonly button: string }).button)
  // Three clicks and a drag. With swapped buttons the drag needs the other button too, while the
  // middle one stays as it is.
  expect(buttons).toEqual([left, right, 'middle', left])
})

test('nothing is pressed in a window of ours that opens while Windows tells how the buttons are set', async () => {
  const opened = join(folder, 'opened')
  // Asking for the button setting is what makes our window appear, so a check made only before
  // that question would miss it.
  writeFileSync(join(folder, 'System32/reg.exe'), `#!/bin/sh\ntouch ${opened}`, { mode: 0o755 })
  const bounds = { x: 0, y: 0, width: 99, height: 99 }
  const ours = { isVisible: () => true, isMinimized: () => false, getBounds: () => bounds }
  vi.spyOn(BrowserWindow, 'getAllWindows').mockImplementation(
    () => (existsSync(opened) ? [ours] : []) as never,
  )
  answers({ '[TvkWindows]::At': { pid: process.pid } })
  const { dispatchClick, dispatchDrag } = getPlatformAdapter()
  // The drag starts inside our window and ends outside it, so its start alone must be enough to
  // refuse it.
  for (const act of [() => dispatchClick(9, 9, 'left', 1), () => dispatchDrag(9, 9, 200, 200)]) {
    // Without this, the window would already be open when the second action begins.
    rmSync(opened, { force: true })
    await expect(act()).rejects.toThrow('A window of DuvevOV')
  }
})

test('letters and digits are pressed by their number, and never twice', async () => {
  Object.assign(process, { resourcesPath: folder })
  const log = join(folder, 'keys')
  const helper = (does: string) => {
    // Ends the running helper, so that the next request starts the new script. The script creates
    // the log as soon as it runs and then adds each command that it reads.
    stopUia()
    rmSync(log, { force: true })
    const read = `#!/bin/sh\ntouch ${log}\nwhile read -r line; do echo "$line" >> ${log}\n${does}\ndone`
    writeFileSync(join(folder, 'tvk-uia.exe'), read, { mode: 0o755 })
  }
  const { startDispatcher, dispatchKey } = getPlatformAdapter()
  // Cuts the id out of the command, which must have it as its first field: `{"id":7,"cmd":…`
  // becomes `7,"cmd":…` and then `7`.
  const answer = (reply: string) => `id=\${line#*:}; echo "{\\"id\\":\${id%%,*},${reply}}"`

  helper(answer('\\"ok\\":true'))
  await startDispatcher()
  // Nobody waits for the program once the right application is in front.
  await expect.poll(() => existsSync(log)).toBe(true)
  done.length = 0
  for (const combo of ['ctrl+Z', 'win+shift+s', 'alt+1'])
    expect(await dispatchKey(combo)).toEqual({ ok: true })
  const keys = readFileSync(log, 'utf8')
    .trim()
    .split('\n')
    .map(line => JSON.parse(line).keys)
  // Modifiers come first, in the order of the combination. A letter has the number of its capital,
  // so “s” is 0x53.
  expect(keys).toEqual([
    [0x11, 0x5a],
    [0x5b, 0x10, 0x53],
    [0x12, 0x31],
  ])
  // What the helper has pressed must not be pressed a second time at the desk.
  expect(done).toEqual([])
  // An arrow key is neither a letter nor a digit, so it goes to the desk.
  await dispatchKey('ctrl+left')
  expect(done).toEqual([['tap', { ok: true, key: 'left', modifiers: ['control'] }]])

  // An older program doesn't know the command.
  helper(answer('\\"ok\\":false'))
  await dispatchKey('ctrl+c')
  expect(done).toHaveLength(2)

  // The helper ends after it has read the command, so the keys may have been pressed. Trying again
  // at the desk could press them twice, hence the error and the unchanged count.
  helper('exit')
  await expect(dispatchKey('ctrl+c')).rejects.toThrow('isn’t known')
  expect(done).toHaveLength(2)

  // A helper that can't be started has surely pressed nothing, so here the desk may take over.
  rmSync(join(folder, 'tvk-uia.exe'))
  await dispatchKey('ctrl+c')
  expect(done).toHaveLength(3)
})
