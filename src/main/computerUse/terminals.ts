import type { CuAction } from '../../contract/index.ts'
import { canonicalCombo } from '../control/index.ts'
import { whyForbidden } from '../terminal/index.ts'

/** Found in the ids of applications that run what is typed into them. */
const TERMINAL =
  /terminal|iterm|console|^(cmd|powershell|pwsh|wsl|bash|conhost|mintty|conemu\w*):|kitty|alacritty|wezterm|ghostty|tabby|warp|co\.zeit\.hyper/i

export const isTerminal = (appId: string): boolean => TERMINAL.test(appId)

/** What stands in a terminal's line after an action, as far as the task has written it. */
export function lineAfter(line: string, { type, text = '', key = '' }: CuAction): string {
  if (type === 'type' || type === 'type_ref') return `${line}${text}`.split(/[\r\n]/).at(-1) ?? ''
  if (type !== 'key') return line
  const combo = canonicalCombo(key)
  if (combo === 'enter') return ''
  if (combo === 'space') return `${line} `
  return combo.length === 1 ? line + combo : line
}

/** Why a text may not be typed into a terminal, or null: no agent uses another user's rights, whoever agrees. */
export function forbiddenTyping(line: string, action: CuAction): string | null {
  const isWritten = action.type === 'type' || action.type === 'type_ref'
  const written = isWritten ? line + (action.text ?? '') : lineAfter(line, action) || line
  return whyForbidden(written)
}
