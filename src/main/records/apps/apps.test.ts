/*
 * Tests how applications are matched with the library, scanned for, located and registered by
 * hand. Apart from the matching, each test goes through the registered handlers with `request`, on
 * bundles that it writes below the home folder. The two system dialogs are mocks: `picks` queues
 * what the user chooses, and `ask` gives the answer to a message box. Bundles stay on disk from
 * one test to the next, so the scan names its own folders.
 */
import '../../frame/storage/testing.ts'

import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'
import { dialog } from 'electron'
import { beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import { setAppPref } from '../../frame/storage/index.ts'
import { registerAppHandlers } from './index.ts'
import { findLibraryMatch } from './match.ts'

registerAppHandlers()

const inHome = (path: string) => join(homedir(), path)
const choose = vi.spyOn(dialog, 'showOpenDialog')
const ask = vi.fn<typeof dialog.showMessageBox>()
// The mock is put on the `dialog` object itself, which the code under test shares.
Object.assign(dialog, { showMessageBox: ask })

beforeEach(() => {
  // Resetting also drops queued answers that a test has left over. By default the user cancels the
  // file dialog, and answers a message box with button 1, which gives up; button 0 chooses again.
  choose.mockReset().mockResolvedValue({ canceled: true, filePaths: [] })
  ask.mockReset().mockResolvedValue({ response: 1, checkboxChecked: false })
})

/** Makes an application bundle in the home folder and answers its path. */
function bundle(path: string, bundleId?: string, propertyList = textList(bundleId)): string {
  mkdirSync(inHome(`${path}/Contents`), { recursive: true })
  // Without an identifier no property list is written, which is how a test gets a bundle whose
  // identifier reads as empty.
  if (bundleId) writeFileSync(inHome(`${path}/Contents/Info.plist`), propertyList)
  return inHome(path)
}

/**
 * The name's `<string>` stands before the identifier's, so a reader that simply took the first one
 * would answer "Any".
 */
const textList = (bundleId = '') => `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
  <key>CFBundleName</key><string>Any</string>
  <key>CFBundleIdentifier</key>
  <string>${bundleId}</string>
</dict></plist>`

/**
 * Holds for one dialog only. Several calls are used up in their order, and after them the dialog
 * is cancelled again.
 */
const picks = (path: string) => choose.mockResolvedValueOnce({ canceled: false, filePaths: [path] })

test('an application matches by its exact identifier, alias or name, never by its vendor', () => {
  // An unknown identifier doesn't rule out a match by name, as with "com.adobe.next", but a known
  // vendor alone isn't enough, as with "com.microsoft.Word". "constructor" would be found by a
  // careless lookup in a plain object, which inherits that key.
  const cases: [bundleId: string, name: string, match: string | undefined][] = [
    ['com.apple.mail', 'Post', 'mail'],
    ['com.apple.calculator', 'Calculator', undefined],
    ['com.microsoft.Word', 'Microsoft Word', undefined],
    ['com.microsoft.VSCode', 'Visual Studio Code', 'vscode'],
    ['', 'Visual Studio Code', 'vscode'],
    ['', 'Adobe Photoshop 2025', 'photoshop'],
    ['com.adobe.next', 'Adobe Illustrator 2026', 'illustrator'],
    ['com.other.build', 'Cursor', 'cursor'],
    ['', 'Archive Utility', undefined],
    ['', '微信', undefined],
    ['', 'constructor', undefined],
  ]
  for (const [bundleId, name, match] of cases) {
    expect(findLibraryMatch(bundleId, name)?.id, `${name} ${bundleId}`).toBe(match)
  }
})

test('the scan lists each application once, those of the library first', async () => {
  setAppPref('app_scan_folders', inHome('missing'))
  expect(await request('apps:scan')).toEqual([])

  const slack = bundle('first/Slack.app', 'com.tinyspeck.slackmacgap')
  // The same identifier as in the first folder, so only one Slack may be listed: the one found
  // first, whose path is checked at the end.
  bundle('second/Slack.app', 'com.tinyspeck.slackmacgap')
  bundle('first/Slack.app/Contents/Helper.app', 'com.example.helper')
  bundle('first/Suite/My.apple.Tool.app', 'com.example.tool')
  // Two folders down is too deep for the scan, while `first/Suite`, one folder down, is still
  // searched.
  bundle('first/Other/Deeper/Lost.app', 'com.example.lost')
  bundle('first/.hidden/Hidden.app', 'com.example.hidden')
  bundle('first/Bare.app')
  bundle('second/微信.app')
  bundle('second/钉钉.app')
  bundle('second/Figma.app', 'com.figma.Desktop')
  // `first/Suite` is named although it lies in `first`, so its tool can be reached twice and must
  // still appear once. The missing folder must not stop the others.
  setAppPref('app_scan_folders', ['first', 'missing', 'first/Suite', 'second'].map(inHome).join('\n'))

  const apps = await request('apps:scan')
  // Within each group the names are sorted: Figma precedes Slack although its folder comes later.
  // The order of the two Chinese names depends on the locale, so it is computed.
  expect(apps.map(({ name, bundleId }) => [name, bundleId])).toEqual([
    ['Figma', 'com.figma.Desktop'],
    ['Slack', 'com.tinyspeck.slackmacgap'],
    ['Bare', ''],
    ['My.apple.Tool', 'com.example.tool'],
    ...['微信', '钉钉'].sort((a, b) => a.localeCompare(b)).map(name => [name, '']),
  ])
  expect(apps[1]).toMatchObject({ path: slack, libraryMatch: { id: 'slack' } })
})

test('a binary property list is read by the system’s tool, whatever the bundle is called', async () => {
  // Stands in for `plutil`: it fails unless the first five arguments are exactly these, and prints
  // the last line of the file given as the sixth.
  const tool = `#!/bin/sh
[ "$1 $2 $3 $4 $5" = "-extract CFBundleIdentifier raw -o -" ] || exit 2
tail -n 1 "$6"`
  writeFileSync(inHome('plutil'), tool)
  chmodSync(inHome('plutil'), 0o755)
  // The home folder comes first in the path, so that this script is found before the system's own
  // tool.
  vi.stubEnv('PATH', homedir() + delimiter + process.env.PATH)

  // A shell would run or break up this name. The identifier is found only if the path reaches the
  // tool as one unchanged argument.
  picks(bundle('$(touch made) "; exit.app', 'com.example.odd', 'bplist00\ncom.example.odd\n'))
  expect(await request('apps:registerManual')).toMatchObject({ bundleId: 'com.example.odd' })
  // The last line makes the tool print "error:" and still succeed, so the identifier has to come
  // from the text of the file.
  picks(bundle('Text.app', 'com.example.text', `${textList('com.example.text')}\nNo value, error: none`))
  expect(await request('apps:registerManual')).toMatchObject({ bundleId: 'com.example.text' })
  vi.unstubAllEnvs()
})

test('another application than the one to locate is refused with what to do, and can be chosen anew', async () => {
  const figma = 'com.figma.Desktop'
  expect(await request('apps:locate', figma)).toBeNull()

  const calculator = bundle('Calculator.app', 'com.apple.calculator')
  picks(calculator)
  expect(await request('apps:locate', figma)).toBeNull()
  expect(ask).toHaveBeenCalledWith(
    expect.objectContaining({
      message: 'Calculator is not Figma.',
      detail: 'Choose Figma, or cancel and add Calculator with “+ Register app”.',
    }),
  )

  const path = bundle('Figma Beta.app', 'com.figma.DesktopBeta')
  // The first choice is refused and answered with button 0, so the dialog opens a second time and
  // gets the beta, which is accepted although its identifier isn't the one asked for.
  ask.mockResolvedValueOnce({ response: 0, checkboxChecked: false })
  picks(calculator)
  picks(path)
  const located = { appName: 'Figma Beta', bundleId: 'com.figma.DesktopBeta', path }
  expect(await request('apps:locate', figma)).toEqual(located)
})

test('any other application can be registered', async () => {
  expect(await request('apps:registerManual')).toBeNull()
  picks(inHome('notes.txt'))
  expect(await request('apps:registerManual')).toEqual({ error: 'Not a .app bundle' })
  // It has no identifier, so one is made from its name: "Foo Bar" becomes "custom.foo.bar".
  const path = bundle('Foo Bar.app')
  picks(path)
  expect(await request('apps:registerManual')).toMatchObject({
    name: 'Foo Bar',
    bundleId: 'custom.foo.bar',
    path,
    description: 'Manually registered: Foo Bar',
    isCustom: true,
  })
})
