const MODIFIERS = /^(Command|Cmd|Control|Ctrl|CommandOrControl|CmdOrCtrl|Alt|Option|AltGr|Shift|Super|Meta)$/i

const KEYS = new RegExp(
  `^(${[
    '[!-~]|Plus|Space|Tab|Capslock|Numlock|Scrolllock|Backspace|Delete|Insert|Return|Enter|Up|Down|Left|Right',
    'Home|End|PageUp|PageDown|Escape|Esc|VolumeUp|VolumeDown|VolumeMute|MediaNextTrack|MediaPreviousTrack',
    'MediaStop|MediaPlayPause|PrintScreen|F([1-9]|1\\d|2[0-4])|num(\\d|dec|add|sub|mult|div)',
  ].join('|')})$`,
  'i',
)

/**
 * Throws if Electron wouldn't accept a shortcut. It needs a key that it has a name for, and any number of others held
 * with it.
 */
export function checkAccelerator(accelerator: string): void {
  const names = accelerator.split('+')
  const key = names.pop() ?? ''
  if (KEYS.test(key) && names.every(name => MODIFIERS.test(name))) return
  throw new TypeError(`Error processing argument at index 0, conversion failure from ${accelerator}`)
}
