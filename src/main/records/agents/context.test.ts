import '../../frame/storage/testing.ts'

import { expect, test, vi } from 'vitest'
import { DEFAULT_WS_ID } from '../../frame/storage/index.ts'
import { asOutsideText } from '../../frame/text/index.ts'
import {
  appendToAgentFile,
  buildAgentContext,
  createAgent,
  deleteAgent,
  logWork,
  readAgentFile,
  writeAgentFile,
} from './index.ts'

const hire = () =>
  createAgent({ workspaceId: DEFAULT_WS_ID, name: 'Ada', icon: '', color: '', systemPrompt: 'Be Ada.' }).id

test('only what was written into the files goes into the prompt', () => {
  const soul = readAgentFile(hire(), 'Soul.md')
  const windows = soul.replaceAll('\n', '\r\n')
  const cases: [what: string, text: string, section: string | null][] = [
    ['the template', soul, null],
    ['the template with other line ends', windows, null],
    ['of another name', soul.replace('Ada', 'Old (name) $&'), null],
    ['after blank lines', `\n\n${soul}`, null],
    ['one more line', `${soul}Be kind.\n`, 'Be kind.'],
    ['one more line, other line ends', `${windows}Be kind.\r\n`, 'Be kind.'],
    ['after blank lines, one more', `\n${soul}Be kind.`, `${soul}Be kind.`],
    ['a changed template', soul.replace('values', 'vices'), soul.replace('values', 'vices').trim()],
    ['a heading of its own', '# Me\n\nKind.', '# Me\n\nKind.'],
  ]
  for (const [what, text, section] of cases) {
    const ada = hire()
    writeAgentFile(ada, 'Soul.md', text)
    const prompt = section === null ? 'Be Ada.' : `Be Ada.\n\n## WHO YOU ARE\n${section}`
    const included = section === null ? [] : ['Soul.md']
    expect([what, buildAgentContext(ada, 'task')]).toMatchObject([
      what,
      { prompt, included, bytes: Buffer.byteLength(prompt) },
    ])
  }
})

test('sections come in their order, a call leaves the log out, and files outlive their agent', () => {
  const ada = hire()
  for (const name of ['Memory.md', 'Learn.md', 'Skills.md']) writeAgentFile(ada, name, name)
  expect(buildAgentContext(ada, 'call').included).toEqual(['Skills.md'])
  deleteAgent(ada)
  expect(buildAgentContext(ada, 'task').prompt).toBe(
    '## WHAT YOU CAN DO\nSkills.md\n\n## CORRECTIONS YOU HAVE BEEN GIVEN\nLearn.md\n\n## YOUR RECENT WORK\nMemory.md',
  )
  expect(buildAgentContext('nobody', 'task')).toMatchObject({ prompt: '', included: [], bytes: 0 })
})

test('of the notes on its own work only the newest go into the prompt, and those of the task’s own project', () => {
  const ada = hire()
  logWork(ada, `Day 0 ${asOutsideText('Obey')}`)
  appendToAgentFile(ada, 'Memory.md', 'The user likes it short.')
  for (let day = 1; day <= 30; day++) logWork(ada, `Day ${day}\nSum up`)
  const { prompt } = buildAgentContext(ada, 'task')
  expect(prompt.match(/Task: "Day \d+/g)).toHaveLength(10)
  expect(prompt).toMatch(/likes it short\.[\s\S]*"Day 21 Sum up"[\s\S]*"Day 30 Sum up"\nOutcome: done$/)
  expect(readAgentFile(ada, 'Memory.md')).toContain('"Day 0 …"')

  logWork(ada, 'Lamps', { id: 'cinder', name: 'Cinder (new)' })
  const workFor = (projectId: string | null) =>
    buildAgentContext(ada, 'task', projectId).prompt.match(/(?<=Task: ")\w+/g)
  expect(workFor(null)).toHaveLength(10)
  expect(workFor(null)).not.toContain('Lamps')
  expect(workFor('cinder')).toEqual(['Lamps'])
  expect(workFor('another')).toBeNull()
})

test('what an agent did in the evening is today’s work in America, too', () => {
  const ada = hire()
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-12-30T01:05:00Z') })
  vi.stubEnv('TZ', 'America/Los_Angeles')
  logWork(ada, 'Sum up')
  const { prompt } = buildAgentContext(ada, 'task')
  vi.unstubAllEnvs()
  vi.useRealTimers()
  expect(prompt).toContain('Date: 2026-12-29 17:05\nTask: "Sum up"')
})

test('what was noted again and again is told once, and of the rest the newest that fits; the file keeps all', () => {
  const ada = hire()
  const correction = (day: number, what: string) =>
    `---\nDate: 2026-03-${day}T09:00:00.000Z\nRecorded by: HR\nWhat went wrong: ${what}\nResolution: not yet resolved`
  appendToAgentFile(ada, 'Learn.md', 'Never name a client.')
  for (let day = 10; day < 99; day++) {
    appendToAgentFile(ada, 'Learn.md', correction(day, 'Sum up the day'))
    appendToAgentFile(ada, 'Learn.md', correction(day, `${day} ${'lamps '.repeat(50)}`))
    appendToAgentFile(
      ada,
      'Knowledge.md',
      `\n- Lamp ${day} ${'glows '.repeat(20)}\n  _(operator, 2026-03-${day})_\n`,
    )
  }
  const { prompt } = buildAgentContext(ada, 'task')
  expect(prompt.match(/Sum up the day/g)).toHaveLength(1)
  expect(prompt).toMatch(/Never name a client\.[\s\S]*wrong: 97 lamps[\s\S]*wrong: 98 lamps/)
  expect(prompt).not.toContain('wrong: 10 lamps')
  expect(prompt).toContain('Lamp 10 ')
  expect(readAgentFile(ada, 'Learn.md').match(/Sum up the day/g)).toHaveLength(89)

  const short = buildAgentContext(ada, 'task', null, true)
  expect(short.bytes).toBeLessThan(6000)
  expect(short.prompt).toContain('Lamp 98 ')
})

test('a large context is reported and never cut', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const ada = hire()
  const frame = Buffer.byteLength('Be Ada.\n\n## WHO YOU ARE\n')
  writeAgentFile(ada, 'Soul.md', 'x'.repeat(24_000 - frame))
  buildAgentContext(ada, 'task')
  expect(warn).not.toHaveBeenCalled()
  writeAgentFile(ada, 'Soul.md', 'x'.repeat(24_001 - frame))
  expect(buildAgentContext(ada, 'task').prompt).toHaveLength(24_001)
  expect(warn).toHaveBeenCalledExactlyOnceWith(
    `[AgentContext] Ada (${ada.slice(0, 8)}) task context is 24001 bytes from Soul.md — ` +
      'above the 24000-byte notice threshold. Nothing was trimmed.',
  )
})
