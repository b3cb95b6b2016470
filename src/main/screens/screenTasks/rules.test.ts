/*
 * Checks the rules on plain values, without a task or a screen. Where a rule depends on the
 * system, the test first stubs the platform, which the rules read anew at each call, so one run
 * covers both macOS and Windows.
 */
import { expect, test, vi } from 'vitest'
import { actionClassOf, computeGateDecision, effectViolation, flaggedClassesFor } from './rules.ts'

const press = (key: string) => ({ type: 'key', key })

/**
 * The last value set wins. Nothing here restores the real platform, so a test whose rule depends
 * on it sets its own.
 */
const on = (platform: NodeJS.Platform) => vi.spyOn(process, 'platform', 'get').mockReturnValue(platform)

// Each row holds the platform, the declared effect, the action and the expected violation.
// 'Command + Up' only moves the view on macOS, so the same row fails on Windows. An undeclared
// effect (null) lets even cmd+q pass, whereas 'format' has no class and is refused even to a
// destructive task.
test.each([
  ['darwin', 'read-only', press('Page_Down'), null],
  ['darwin', 'read-only', press('Command + Up'), null],
  ['win32', 'read-only', press('Command + Up'), expect.stringContaining("key 'Command + Up' is not")],
  ['win32', 'read-only', press('ctrl+End'), null],
  ['darwin', 'read-only', press('a'), "key 'a' is not in the read-only allowlist"],
  ['darwin', 'read-only', { type: 'left_click' }, expect.stringContaining('read-only allowlist')],
  ['darwin', 'read-only', { type: 'scroll' }, null],
  ['darwin', 'reversible', { type: 'left_click' }, null],
  ['darwin', 'reversible', press('cmd+s'), null],
  ...[
    ...['cmd+q', 'shift+cmd+q', 'Meta+Q', 'command+tab', 'super+w'].map(key => ['darwin', key] as const),
    ...['alt+F4', 'alt+tab', 'super+r', 'super', 'ctrl+w'].map(key => ['win32', key] as const),
  ].map(
    ([platform, key]) =>
      [platform, 'reversible', press(key), expect.stringContaining(`key '${key}' is app-switching`)] as const,
  ),
  ['darwin', 'destructive', press('cmd+q'), null],
  ['darwin', null, press('cmd+q'), null],
  ['darwin', 'destructive', { type: 'format' }, expect.stringContaining("'format'")],
] as const)('on %s, declared %s, %j gives %s', (platform, effect, action, violation) => {
  on(platform)
  // The expected value can be null, a whole text or a matcher for part of one, and toEqual takes
  // all three.
  expect(effectViolation(effect, action)).toEqual(violation)
})

test('what closes or deletes is flagged, however it is written', () => {
  on('win32')
  const flags = (key: string, modalPresent = false) => flaggedClassesFor(press(key), { modalPresent })
  expect(flags('Alt+F4')).toEqual(['destructive-key'])
  expect(flags('Meta+w')).toEqual(['destructive-key'])
  // Only the last key has to be q or w, so the shift in between changes nothing. The flags come in
  // a fixed order, with the modal last.
  expect(flags('ctrl+shift+Q', true)).toEqual(['destructive-key', 'modal-present'])
  expect(flags('cmd+BackSpace')).toEqual(['delete-key'])
  // A bare q is ordinary typing: without cmd or ctrl it closes nothing.
  expect(flags('q')).toEqual([])
  // Both spellings have to give one class, or a standing permission for one wouldn't cover the
  // other.
  expect(actionClassOf(press('Shift+Command+s'))).toBe(actionClassOf(press('cmd+shift+S')))
})

test.each([
  ['explicit', 'reversible', 'would-start-ungated'],
  ['explicit', 'destructive', 'would-gate'],
  ['inferred', 'read-only', 'would-gate'],
  ['explicit', null, 'would-gate'],
  [null, 'read-only', 'would-gate'],
] as const)('consent %s and effect %s: %s', (consent, effect, decision) => {
  expect(computeGateDecision(consent, effect)).toBe(decision)
})
