/*
 * Runs `checkedArguments` against the generated shapes of real channels, so a change to the
 * contract can change what these rows expect. The first table holds what is let through and in
 * which form, the second what is thrown and with which sentence.
 */
import { expect, test } from 'vitest'
import { checkedArguments } from './received.ts'

const long = 'x'.repeat(10_000_000)
const circle: unknown[] = []
// Each round of `measure` takes out one list and puts two back, so only the shrinking room, 20
// less each time, ends it.
circle.push(circle, circle)
const memory = { workspaceId: 'w', key: 'k', scope: 'global' }

// The result has one entry for each declared parameter, so `[]` becomes `[undefined]`. The
// brackets around `__proto__` make it a field of its own; without them it would be none.
test.each([
  ['clients:create', [{ name: 'Acme', color: undefined, admin: true }], [{ name: 'Acme' }]],
  ['clients:list', [], [undefined]],
  ['clients:list', [true, { path: '/etc' }], [true]],
  ['projects:list', [{ clientId: null }], [{ clientId: null }]],
  ['memory:listVault', [5, { type: 'client', clientId: 'c', projectId: 'p' }], 'the same'],
  ['memory:set', [{ ...memory, value: { deep: [1, null] } }], 'the same'],
  ['task:update', ['t', { result: 'x'.repeat(1_000_000) }], 'the same'],
  ['task:update', ['t', { status: null, error: null, id: 'u', projectId: 'p' }], ['t', { error: null }]],
  ['agent:update', ['a', { name: 'Bea', color: null }], ['a', { name: 'Bea' }]],
  [
    'workspace:updateConfig',
    [{ theme: null, defaultModel: null, workspacePath: '/' }],
    [{ defaultModel: null }],
  ],
  ['platform:setCredentials', ['c', { token: 'a', ['__proto__']: 'b' }], 'the same'],
] as const)('%s takes what it should (%#)', (channel, sent, taken) => {
  expect(checkedArguments(channel, sent)).toEqual(taken === 'the same' ? sent : taken)
})

// If no form of an `either` fits, the first form's refusal is thrown, hence the project id.
test.each([
  ['The payload must be a record.', 'clients:create', ['Acme']],
  ['The name must be a text.', 'clients:create', [{}]],
  ['The name is too long: it has 10,000,000 characters, and 500 fit.', 'clients:create', [{ name: long }]],
  ['The include archived must be one of false, true.', 'clients:list', ['false']],
  ['The content must be a text.', 'agentFile:write', ['a', 'b', 'Learn.md']],
  ['The limit must be a number.', 'event:list', ['w', Number.NaN]],
  ['The ordered ids must be a list.', 'provider:reorder', [{ length: 1 }]],
  ['The ordered ids must be a text.', 'provider:reorder', [['a', null]]],
  ['The project id must be a text.', 'memory:listVault', [5, { type: 'client', clientId: 'c' }]],
  ['There is too much in the value.', 'memory:set', [{ ...memory, value: [long] }]],
  ['There is too much in the value.', 'memory:set', [{ ...memory, value: circle }]],
] as const)('refused: %s (%s)', (sentence, channel, sent) => {
  expect(() => checkedArguments(channel, sent)).toThrow(sentence)
})
