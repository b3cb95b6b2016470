import type { CuAction } from '../../../contract/index.ts'
import { whyForbidden } from '../../agentWork/terminal/index.ts'
import { canonicalCombo } from '../../frame/desktopAccess/index.ts'
import { RETURNS } from './inWords.ts'

/** Applications that run what is typed into them have such words in their ids. */
const TERMINAL =
  /terminal|iterm|console|^(cmd|powershell|pwsh|wsl|bash|conhost|mintty|conemu\w*):|kitty|alacritty|wezterm|ghostty|tabby|warp|co\.zeit\.hyper/i

export const isTerminal = (appId: string): boolean => TERMINAL.test(appId)

/** What stands in a terminal's line; null if keys have edited or recalled it, since nobody can know it then. */
export type TypedLine = string | null

const LEAVING_ALL = new Set(['ctrl+l', 'cmd+c', 'ctrl+shift+c'])
/** In a terminal, these paste text, or open a menu that does. */
const PASTING = ['right_click', 'middle_click', 'left_click_drag']

const RUNS = /\n/
/** In some shells, one of these characters at a line's end continues the command in the next line. */
const COMPLETE = /(?<![\\^`])\n/
const CONTINUED = /[\\^`]\n/g
/** Control characters act like keys when they are typed: a tab, for instance, completes the word before it. */
const PRESSES = /[^\P{Cc}\n]/u

/** What stands in a terminal's line after an action, as far as the task has written it. */
export function lineAfter(line: TypedLine, action: CuAction): TypedLine {
  const { type, key = '' } = action
  if (PASTING.includes(type)) return null
  const written = writtenBy(action)
  if (written !== null) {
    if (line === null && !RUNS.test(written)) return null
    const last = `${line ?? ''}${written}`.split(COMPLETE).at(-1) ?? ''
    return PRESSES.test(last) ? null : last
  }
  if (type !== 'key') return line
  const combo = canonicalCombo(key)
  // Ctrl+C discards the line, whatever stood there.
  if (combo === 'ctrl+c') return ''
  return LEAVING_ALL.has(combo) ? line : null
}

/** The text that an action adds at the line's end; a line break runs it. */
function writtenBy({ type, text = '', key = '' }: CuAction): string | null {
  if (type === 'type' || type === 'type_ref') return text.replace(RETURNS, '\n')
  if (type !== 'key') return null
  const combo = canonicalCombo(key)
  if (/(^|\+)enter$|^ctrl\+[jmo]$/.test(combo)) return '\n'
  if (combo === 'space') return ' '
  return combo.length === 1 ? combo : null
}

/** Signs that a shell replaces with an earlier command. */
const RECALLS = /![^\s=("]|^\^/m

/**
 * Why a text may not be typed into a terminal; null if it may. No agent gets another user's rights, even if somebody
 * agrees to it.
 */
export function forbiddenTyping(line: TypedLine, action: CuAction): string | null {
  const written = writtenBy(action)
  if (written === null) return null
  const runs = RUNS.test(written)
  if (line === null) return runs ? UNKNOWN : null
  const whole = line + written
  if (runs && (PRESSES.test(whole) || RECALLS.test(whole.replace(/'[^']*'/g, '')))) return UNKNOWN
  return whyForbidden(whole.replace(CONTINUED, ''))
}

const UNKNOWN =
  'Keys have edited or recalled this line, so nobody can tell what it would run. Press ctrl+c, then type the whole command anew, without "!" or "^" for earlier ones.'
