import { expect, test, vi } from 'vitest'
import { getPlatformAdapter } from '../index.ts'
import type { ScriptResult } from '../osascript.ts'

const NOTES = 'com.apple.Notes'
const done = { ok: true, output: '' } as const
const inFront = (id: string) => ({ ok: true, output: `${id}\u001eIn front` }) as const
const refused = { ok: false, isLate: false, number: -1743, said: 'Keine Berechtigung.' } as const
const late = { ok: false, isLate: true, said: '' } as const

const answers: { activation: ScriptResult; front: ScriptResult } = { activation: done, front: done }
vi.mock(import('../osascript.ts'), async original => ({
  ...(await original()),
  runAppleScript: async script => (script.includes('System Events') ? answers.front : answers.activation),
}))
vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')

test.each<[string, activation: ScriptResult, front: ScriptResult, reason: RegExp | null]>([
  ['slowly, but in front', late, inFront(NOTES), null],
  ['not at all', done, inFront('com.apple.finder'), /did not take: .* 'com\.apple\.finder'/],
  ['refused for all', refused, refused, /control com\.apple\.Notes\. Allow it in .* → Automation/],
  ['refused for System Events', done, refused, /control System Events\. .* → Automation/],
  ['still asked about', late, late, /^com\.apple\.Notes did not respond in time\. If macOS is asking/],
])('an application that is brought to the front %s', async (_how, activation, front, reason) => {
  Object.assign(answers, { activation, front })
  const result = await getPlatformAdapter().activateTarget(NOTES)
  expect(result.ok).toBe(reason === null)
  if (reason) expect(result).toMatchObject({ reason: expect.stringMatching(reason) })
})
