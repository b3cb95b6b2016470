/*
 * Checks the import rules on made-up examples: which imports are refused, which are found in a
 * source text, and which circles are reported. Paths and sources are passed in as strings, so the
 * files named here need not exist.
 */
import { expect, it } from 'vitest'
import { circles, importsOf, objection } from './check-imports.ts'

const CHAT = 'src/main/chief/answering/chat.ts'
const TOKENS = 'src/renderer/src/App.tsx'

it.each([
  ['src/contract/agents.ts', './results.ts', 'fine'],
  ['src/contract/agents.ts', 'zod', 'refused'],
  ['src/contract/agents.ts', '../main/storage/index.ts', 'refused'],
  ['src/main/frame/storage/db.ts', './root.ts', 'fine'],
  ['src/main/frame/storage/db.ts', '../../chief/answering/index.ts', 'refused'],
  ['src/main/frame/storage/db.ts', '../errors/index.ts', 'fine'],
  ['src/main/frame/storage/agents.ts', '../text/index.ts', 'fine'],
  ['src/main/frame/storage/agents.ts', '../../chief/answering/index.ts', 'refused'],
  [CHAT, './prompts/system.ts', 'fine'],
  [CHAT, '../../frame/storage/index.ts', 'fine'],
  [CHAT, '../../frame/storage/agents.ts', 'refused'],
  [CHAT, '../../../renderer/shared/sounds.ts', 'refused'],
  ['src/main/chief/answering/chat.test.ts', '../../../../test/vendors.ts', 'fine'],
  ['src/main/chief/answering/chat.test.ts', '../../frame/storage/agents.ts', 'refused'],
  ['src/main/frame/storage/testingHome.ts', '../../../../test/home.ts', 'fine'],
  ['src/main/index.ts', './start/startup/index.ts', 'fine'],
  ['src/main/index.ts', './start/startup/steps.ts', 'refused'],
  ['src/bridge/index.ts', 'node:fs', 'refused'],
  ['src/bridge/overlay.ts', './members.ts', 'fine'],
  [TOKENS, '../shared/tokens.css', 'fine'],
  [TOKENS, '../cockpit/Cockpit.tsx', 'refused'],
  [TOKENS, 'react', 'fine'],
  [TOKENS, 'node:path', 'refused'],
  ['src/shell/dialogs.ts', '../contract/index.ts', 'refused'],
  ['src/shell/dialogs.ts', 'electron', 'refused'],
])('%s importing %s is %s', (file, name, verdict) => {
  // Only whether there is an objection counts, not its wording. With typeOnly true, the last row
  // would be fine, since the shell may import the types of electron.
  expect(objection(file, { name, typeOnly: false }) ? 'refused' : 'fine').toBe(verdict)
})

it('finds every form of import, and nothing in other text', () => {
  const source = `
    import './tokens.css'
    import type { Agent } from '../contract/agents.ts'
    import {
      one,
      type Two,
    } from './several.ts'
    export * from './again.ts'
    const page = await import('./late.ts')
    export const hint = "Choose from 'this list'"
  `
  // Statements come before calls, wherever they stand in the source. A "type" inside the braces
  // does not make the whole import one of types, so several.ts still counts as loaded. The hint is
  // passed over because its equals sign cannot stand between "export" and "from".
  expect(importsOf(source)).toEqual([
    { name: './tokens.css', typeOnly: false },
    { name: '../contract/agents.ts', typeOnly: true },
    { name: './several.ts', typeOnly: false },
    { name: './again.ts', typeOnly: false },
    { name: './late.ts', typeOnly: false },
  ])
})

// In the second case no file leads back to itself, but a/x.ts leads to folder b and b/y.ts to
// folder a, which makes one circle between the folders. In the first, both files belong to one
// part, so only the circle of files counts.
it.each([
  ['files of one folder', { 'src/main/q/a/x.ts': './y.ts', 'src/main/q/a/y.ts': './x.ts' }, 1],
  [
    'folders whose files do not',
    {
      'src/renderer/src/components/a/x.ts': '../b/x.ts',
      'src/renderer/src/components/b/x.ts': '../../palette.ts',
      'src/renderer/src/components/b/y.ts': '../a/y.ts',
      'src/renderer/src/components/a/y.ts': '../../palette.ts',
      'src/renderer/src/palette.ts': 'react',
    },
    1,
  ],
  [
    'nothing',
    { 'src/main/q/a/x.ts': '../b/x.ts', 'src/main/q/b/x.ts': './y.ts', 'src/main/q/b/y.ts': 'zod' },
    0,
  ],
])('finds a circle between %s', (_, files, count) => {
  // Were these imports of types only, the first case would find nothing, since such imports don't
  // count between files.
  const imports = Object.entries(files).map(([file, name]) => [file, [{ name, typeOnly: false }]] as const)
  expect(circles(new Map(imports))).toHaveLength(count)
})
