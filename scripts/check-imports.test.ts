import { expect, it } from 'vitest'
import { circles, importsOf, objection } from './check-imports.ts'

const CHAT = 'src/main/chief/chat.ts'
const TOKENS = 'src/renderer/src/App.tsx'

it.each([
  ['src/contract/agents.ts', './results.ts', 'fine'],
  ['src/contract/agents.ts', 'zod', 'refused'],
  ['src/contract/agents.ts', '../main/storage/index.ts', 'refused'],
  ['src/main/storage/db.ts', './root.ts', 'fine'],
  ['src/main/storage/db.ts', '../chief/index.ts', 'refused'],
  ['src/main/storage/db.ts', '../errors/index.ts', 'fine'],
  ['src/main/storage/agents.ts', '../chief/index.ts', 'fine'],
  [CHAT, './prompts/system.ts', 'fine'],
  [CHAT, '../storage/index.ts', 'fine'],
  [CHAT, '../storage/agents.ts', 'refused'],
  [CHAT, '../../renderer/shared/sounds.ts', 'refused'],
  ['src/main/chief/chat.test.ts', '../../../test/vendors.ts', 'fine'],
  ['src/main/chief/chat.test.ts', '../storage/agents.ts', 'refused'],
  ['src/main/storage/testingHome.ts', '../../../test/home.ts', 'fine'],
  ['src/main/index.ts', './startup/index.ts', 'fine'],
  ['src/main/index.ts', './startup/steps.ts', 'refused'],
  ['src/bridge/index.ts', 'node:fs', 'refused'],
  ['src/bridge/overlay.ts', './members.ts', 'fine'],
  [TOKENS, '../shared/tokens.css', 'fine'],
  [TOKENS, '../cockpit/Cockpit.tsx', 'refused'],
  [TOKENS, 'react', 'fine'],
  [TOKENS, 'node:path', 'refused'],
  ['src/shell/dialogs.ts', '../contract/index.ts', 'refused'],
  ['src/shell/dialogs.ts', 'electron', 'refused'],
])('%s importing %s is %s', (file, name, verdict) => {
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
  expect(importsOf(source)).toEqual([
    { name: './tokens.css', typeOnly: false },
    { name: '../contract/agents.ts', typeOnly: true },
    { name: './several.ts', typeOnly: false },
    { name: './again.ts', typeOnly: false },
    { name: './late.ts', typeOnly: false },
  ])
})

it.each([
  ['files of one folder', { 'src/main/a/x.ts': './y.ts', 'src/main/a/y.ts': './x.ts' }, 1],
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
  ['nothing', { 'src/main/a/x.ts': '../b/x.ts', 'src/main/b/x.ts': './y.ts', 'src/main/b/y.ts': 'zod' }, 0],
])('finds a circle between %s', (_, files, count) => {
  const imports = Object.entries(files).map(([file, name]) => [file, [{ name, typeOnly: false }]] as const)
  expect(circles(new Map(imports))).toHaveLength(count)
})
