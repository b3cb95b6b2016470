import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { resolveDefaultBrowser } from './defaultBrowser.ts'
import { openInDefaultBrowser } from './openPages.ts'

const tools = mkdtempSync(join(tmpdir(), 'duvevov-tools-'))
vi.stubEnv('PATH', `${tools}${delimiter}${process.env.PATH}`)
vi.stubEnv('SystemRoot', tools)
mkdirSync(join(tools, 'System32'))
afterEach(() => void vi.restoreAllMocks())
afterAll(() => rmSync(tools, { recursive: true }))

/** A program in the place of one that only macOS or Windows has. */
function tool(name: string, script: string): void {
  writeFileSync(join(tools, name), `#!/bin/sh\n${script}\n`)
  chmodSync(join(tools, name), 0o755)
}
const on = (system: NodeJS.Platform) => vi.spyOn(process, 'platform', 'get').mockReturnValue(system)

test.each([
  ['[]', { bundleId: 'com.apple.safari', name: 'Safari' }],
  [
    '[{"LSHandlerURLScheme":"http","LSHandlerRoleAll":"com.google.chrome"}]',
    { bundleId: 'com.google.chrome', name: 'Google Chrome' },
  ],
  [
    '[{"LSHandlerURLScheme":"http","LSHandlerRoleAll":"a"},{"LSHandlerURLScheme":"https","LSHandlerRoleAll":"org.fox"}]',
    { bundleId: 'org.fox', name: 'Fox' },
  ],
])('on macOS, the browser behind %s is known', async (handlers, browser) => {
  on('darwin')
  tool('plutil', `echo '{"LSHandlers":${handlers}}'`)
  tool('osascript', 'echo Fox.app')
  expect(await resolveDefaultBrowser()).toEqual(browser)
})

test('on Windows, the newer of two choices counts', async () => {
  on('win32')
  const answer = (value: string) => `echo "    ${value}"; exit 0`
  tool(
    'System32/reg.exe',
    `case "$2" in
*UserChoiceLatest*) ${answer('ProgId    REG_SZ    FoxURL')};;
*UserChoice) ${answer('ProgId    REG_SZ    OldURL')};;
*FoxURL*) ${answer('ApplicationName    REG_SZ    Fox Browser')};;
esac
exit 1`,
  )
  expect(await resolveDefaultBrowser()).toEqual({ bundleId: 'FoxURL', name: 'Fox Browser' })
  tool('System32/reg.exe', 'exit 1')
  expect(await resolveDefaultBrowser()).toEqual({})
})

test('pages open as they are meant, and each refusal has its reason', async () => {
  on('darwin')
  tool('plutil', 'exit 1')
  tool('open', '[ "$1" = https://a.example/ ] || [ "$1" = http://localhost/ ] || { echo no >&2; exit 1; }')
  const urls = ['https:a.example', 'http://localhost/', ' ', 'x', 'javascript:1', 'http://me@a.example/']
  const { opened, refused, browser } = await openInDefaultBrowser([
    ...urls,
    'https://b.example/',
    'x',
    'ninth',
  ])
  expect(opened).toEqual(['https:a.example', 'http://localhost/'])
  expect(browser).toBeUndefined()
  expect(refused.map(({ reason }) => reason)).toEqual([
    'not opened — at most 8 tabs at once',
    'empty URL',
    'not a valid URL',
    "refusing scheme 'javascript' — only http(s) pages may be opened",
    'refusing a URL carrying credentials',
    'no',
    'not a valid URL',
  ])
  on('linux')
  expect(await openInDefaultBrowser(['https://a.example/'])).toEqual({
    opened: [],
    refused: [
      {
        url: 'https://a.example/',
        reason:
          'Opening pages in your browser is not available on Linux yet — it currently works on macOS and Windows. Nothing was attempted.',
      },
    ],
  })
})
