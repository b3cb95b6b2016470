import { expect, test } from 'vitest'
import { canonicalCombo } from './combination.ts'
import { resolveLibraryKey } from './library.ts'
import { resolveKey } from './mac.ts'

const mac = (keycode: number, flags = 0) => ({ ok: true, keycode, flags })
const library = (key: string, ...modifiers: string[]) => ({ ok: true, key, modifiers })
const refused = (reason: string) => ({ ok: false, reason: expect.stringContaining(reason) })

test.each([
  ['cmd+shift+q', mac(12, 0x120000), library('q', 'command', 'shift')],
  [' Cmd + S ', mac(1, 0x100000), library('s', 'command')],
  ['cmd+cmd+c', mac(8, 0x100000), library('c', 'command')],
  ['A', mac(0), library('a')],
  ['Return', mac(36), library('enter')],
  ['Page_Down', mac(121), library('pagedown')],
  ['delete', mac(51), library('delete')],
  ['shift', refused("unsupported key token 'shift'; supported: return, enter, esc"), library('shift')],
  ['fn+left', mac(123, 0x800000), refused("unknown modifier 'fn'")],
  ['win+r', refused("unknown modifier 'win'"), library('r', 'command')],
  ['cmd++', mac(69, 0x100000), library('+', 'command')],
  ['Ctrl + plus', mac(69, 0x40000), library('+', 'control')],
  ['+', mac(69), library('+')],
  ['cmd+', refused('empty key token'), refused('empty key token')],
  ['f13', refused('unsupported'), library('f13')],
  ['é', refused('unsupported'), library('é')],
  ['nokey', refused('unsupported'), refused("Unknown or unmappable key code: 'nokey'.")],
  ['', refused('empty key token'), refused('empty key token')],
])('%s is the same key wherever it exists', (combo, onMac, elsewhere) => {
  expect(resolveKey(combo)).toEqual(onMac)
  expect(resolveLibraryKey(combo)).toEqual(elsewhere)
})

test('one combination is recognised in every order and spelling', () => {
  for (const same of [
    'shift+cmd+q',
    'Meta+Shift+Q',
    'command + shift + q',
    'shift+win+q',
    'cmd+shift+shift+q',
  ]) {
    expect(canonicalCombo(same)).toBe(canonicalCombo('cmd+shift+q'))
  }
  expect(canonicalCombo('ctrl+Return')).toBe(canonicalCombo('Control+Enter'))
  expect(canonicalCombo('cmd+q')).not.toBe(canonicalCombo('ctrl+q'))
})
