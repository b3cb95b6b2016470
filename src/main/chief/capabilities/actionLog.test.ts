/*
 * Checks the chief's action log from both ends: how a call becomes one line, which calls reach the
 * agent's `Memory.md`, and which lines the prompt gets back. The line format is tested with a
 * fixed time. The recording tests go through the file and use the current time, so their patterns
 * match only what follows it.
 */
import '../../frame/storage/testing.ts'
import { expect, test } from 'vitest'
import { withoutMarks } from '../../../contract/workOf.ts'
import { createChiefAgent, readAgentFile } from '../../records/agents/index.ts'
import { actionLogSection, formatActionEntry, recordChiefAction } from './actionLog.ts'
import { getDescriptor } from './catalogue/index.ts'

/**
 * Months count from zero, so 2 is March.
 */
const at = new Date(2026, 2, 4, 9, 5)
const line = (params: Record<string, unknown>) => formatActionEntry(at, 'Light a lamp', params)

// Line breaks in a value become spaces, so a text can't forge an entry of its own. Values are cut
// to 80 units with the ellipsis: 100 letters leave 79. The emoji takes two units and would be
// split there, so only 78 letters stay.
test.for([
  [{ name: 'Sam', role: 'Researcher' }, ': name=Sam; role=Researcher'],
  [{ apiKey: 'sk-1', PASSWORD: 'x' }, ': apiKey=[withheld]; PASSWORD=[withheld]'],
  [{ gone: null, blank: '', __approvedUrl: 'https://a.example/?t=1' }, ''],
  [
    { urls: ['a', 'b'], text: ' one\n- 2026-01-01 00:00 — two ' },
    ': urls=["a","b"]; text=one - 2026-01-01 00:00 — two',
  ],
  [{ text: 'x'.repeat(100) }, `: text=${'x'.repeat(79)}…`],
  [{ text: `${'x'.repeat(78)}😀 and more` }, `: text=${'x'.repeat(78)}…`],
] as const)('%j is logged as %j', ([params, shown]) => {
  expect(line(params)).toBe(`- 2026-03-04 09:05 — Light a lamp${shown}`)
})

test('only what the chief changed is recorded, and what it left to the user says so', () => {
  const { id } = createChiefAgent('Kaelo', 'calm')
  const log = () => readAgentFile(id, 'Memory.md')
  const before = log()
  for (const capability of ['memory.search', 'projects.view', 'browser.readPage', 'computer_use_task']) {
    recordChiefAction(id, getDescriptor(capability), {}, 'done')
  }
  // Here the status alone prevents the entry.
  recordChiefAction(id, getDescriptor('project.create'), {}, 'failed')
  expect(log()).toBe(before)
  recordChiefAction(id, getDescriptor('project.delete'), { project: 'Lamps' }, 'done')
  expect(log()).toMatch(/— Delete a project \(the last step was left to the user\): project=Lamps\n$/)
  recordChiefAction(id, getDescriptor('workflow.addStep'), { workflow: 'Offer' }, 'done')
  expect(log()).toMatch(/— Add a step: workflow=Offer\n$/)
  const typed = { ref: 1, action: 'type', text: 'hunter2', expect: 'Password' }
  recordChiefAction(id, getDescriptor('browser.interact'), typed, 'done')
  expect(log()).toMatch(/: ref=1; action=type; expect=Password\n$/)
  const request = { request: 'Find the Rosewater key', agent: 'Mira' }
  // What is open to everybody comes first, so `agent` precedes `request` in the log. The request
  // is marked with the given id, and disappears for a reader from whom that agent's work is
  // hidden.
  recordChiefAction(id, getDescriptor('task.dispatch'), request, 'done', 'mira-12345')
  const told = (hidden: readonly string[]) => withoutMarks(log(), hidden, '…')
  expect(told([])).toMatch(/: agent=Mira; request=Find the Rosewater key\n$/)
  expect(told(['mira-12345'])).toMatch(/: agent=Mira; …\n$/)
})

test('what was recorded has its own place, and no words of it stay in the log', () => {
  const { id } = createChiefAgent('Kaelo', 'calm')
  recordChiefAction(id, getDescriptor('profile.update'), { fact: 'The user has diabetes' }, 'done')
  recordChiefAction(id, getDescriptor('memory.write'), { text: 'Insulin at 8' }, 'done')
  recordChiefAction(id, getDescriptor('memory.delete'), { note: 'insulin' }, 'done')
  const log = readAgentFile(id, 'Memory.md')
  expect(log).not.toMatch(/diabetes|insulin/i)
  // The titles are still logged, without any parameters.
  expect(log.match(/Record a fact|Write a|Delete a/g)).toHaveLength(3)
})

test('the chief reads its last thirty actions, and none of the notes between them', () => {
  const entries = Array.from({ length: 31 }, (_, number) => line({ number }))
  const section = actionLogSection(['# Memory', ...entries, '- a note'].join('\r\n\r\n')).split('\n')
  // The heading and the closing advice are cut off. Of 31 entries, number 0 is dropped, and the
  // undated note doesn't count as one.
  expect(section.slice(1, -1)).toEqual(entries.slice(1))
  expect(actionLogSection('# Memory')).toContain('\n(None recorded yet.)\n')
})
