/*
 * Checks that a held shortcut is recognised in other spellings until it is released.
 */
import { expect, test } from 'vitest'
import { holdShortcut, isOwnShortcut, releaseShortcut } from './ownShortcuts.ts'

test('a shortcut of ours is known in every spelling while it is held, and no other key is taken for one', () => {
  const keys = 'CommandOrControl+Shift+Return'
  expect(holdShortcut(keys, () => {})).toBe(true)
  // Outside macOS, the held keys become `ctrl+Shift+Return` before they are brought into canonical
  // form.
  expect(['ctrl+shift+enter', 'Shift + Control + Return'].every(isOwnShortcut)).toBe(true)
  expect(['win', 'shift', 'ArrowDown', 'ctrl++', 'audio_mute', 'ctrl+enter'].some(isOwnShortcut)).toBe(false)
  releaseShortcut(keys)
  expect(isOwnShortcut('ctrl+shift+enter')).toBe(false)
})
