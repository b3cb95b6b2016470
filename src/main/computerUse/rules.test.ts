/*
 * Tables of cases for the effect, flag and consent rules, with key names in varied spellings to
 * show that they are compared in canonical form.
 */
import { expect, test } from 'vitest'
import { actionClassOf, computeGateDecision, effectViolation, flaggedClassesFor } from './rules.ts'

const press = (key: string) => ({ type: 'key', key })

// Null means allowed. Under read-only a key must be on the allowlist, so 'a' fails although the
// type `key` itself ranks as read-only. 'format' fails even under destructive, because its type
// has no entry.
test.each([
  ['read-only', press('Page_Down'), null],
  ['read-only', press('Command + Up'), null],
  ['read-only', press('a'), "key 'a' is not in the read-only allowlist"],
  ['read-only', { type: 'left_click' }, expect.stringContaining('read-only allowlist')],
  ['read-only', { type: 'scroll' }, null],
  ['reversible', { type: 'left_click' }, null],
  ['reversible', press('cmd+s'), null],
  ...['cmd+q', 'shift+cmd+q', 'Meta+Q', 'command+tab', 'super+w'].map(
    key => ['reversible', press(key), expect.stringContaining(`key '${key}' is app-switching`)] as const,
  ),
  ['destructive', press('cmd+q'), null],
  [null, press('cmd+q'), null],
  ['destructive', { type: 'format' }, expect.stringContaining("'format'")],
] as const)('declared %s, %j gives %s', (effect, action, violation) => {
  // `toEqual` honours `expect.stringContaining`; `toBe` would not.
  expect(effectViolation(effect, action)).toEqual(violation)
})

test('what closes or deletes is flagged, however it is written', () => {
  const flags = (key: string, modalPresent = false) => flaggedClassesFor(press(key), { modalPresent })
  expect(flags('Meta+w')).toEqual(['destructive-key'])
  expect(flags('ctrl+shift+Q', true)).toEqual(['destructive-key', 'modal-present'])
  expect(flags('cmd+BackSpace')).toEqual(['delete-key'])
  // Without cmd or ctrl, q is plain typing.
  expect(flags('q')).toEqual([])
  // A standing permission is held by this class, so both spellings must share one.
  expect(actionClassOf(press('Shift+Command+s'))).toBe(actionClassOf(press('cmd+shift+S')))
})

// Inferred or absent consent gates even a read-only task.
test.each([
  ['explicit', 'reversible', 'would-start-ungated'],
  ['explicit', 'destructive', 'would-gate'],
  ['inferred', 'read-only', 'would-gate'],
  ['explicit', null, 'would-gate'],
  [null, 'read-only', 'would-gate'],
] as const)('consent %s and effect %s: %s', (consent, effect, decision) => {
  expect(computeGateDecision(consent, effect)).toBe(decision)
})
