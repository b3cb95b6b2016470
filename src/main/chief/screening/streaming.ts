import { codeAfter } from './code.ts'
import { beginsCall, withoutTagFragment } from './display.ts'
import { CALL_TAGS, NAME_END } from './tags.ts'

const SIGN = /<|`+|~+|\n/g
const CALL = new RegExp(`</?(?:${CALL_TAGS.join('|')})${NAME_END}`, 'iy')
const TAG = /<\/?[a-z][\w:.-]*(?:\s[^<>`]*)?\/?>/iy
/** The text ends in the middle of a tag, or of its name. */
const OPEN_NAME = /<\/?([\w:.-]*)$/y
const OPEN_TAG = /<\/?[a-z][^<>`]*$/iy
/** What wraps JSON is a call as well. */
const CAN_WRAP = /^<[a-z_]{3,40}[\s>]/i

const ANYTHING = /(?:)/

/** What stands at a "<": text, a tag up to its end, a call, or something that only further text can tell. */
type Found = 'text' | 'call' | { readonly end: number } | { readonly until: RegExp }

/**
 * Lets through what the user may see of a reply while it arrives: nothing from the first call on, no tag outside of
 * code, and no part of one. Each piece is looked at once, and only what can't be told yet is held back.
 */
export function createScreen() {
  let held = ''
  /** What the next piece must contain to tell more of it. */
  let until = ANYTHING
  let before = ''
  let code = ''
  let isOver = false

  function settle(isComplete: boolean): string {
    const text = held
    let shown = ''
    let from = 0
    const hold = (index: number, what: RegExp) => {
      held = text.slice(index)
      until = what
      before = text[index - 1] ?? before
      return shown + text.slice(from, index)
    }
    for (const { 0: sign, index } of text.matchAll(SIGN)) {
      if (index < from) continue
      if (sign !== '<') {
        const canGoOn = sign !== '\n' && index + sign.length === text.length
        if (canGoOn && !isComplete) return hold(index, /[^`~]/)
        code = codeAfter(sign, code)
        continue
      }
      const found = lookAt(text, index, code !== '', isComplete)
      if (found === 'text') continue
      if (found !== 'call' && 'until' in found) return hold(index, found.until)
      shown += text.slice(from, index)
      if (found === 'call') {
        isOver = true
        held = ''
        return shown
      }
      from = found.end
    }
    return hold(text.length, ANYTHING)
  }

  return {
    /** Takes the next piece in, and gives what can be shown by now. */
    take(piece: string): string {
      if (isOver) return ''
      held += piece
      return until.test(piece) ? settle(false) : ''
    },
    /** Gives the rest, once the reply is complete. */
    end(): string {
      const last = before
      return withoutTagFragment(last + settle(true)).slice(last.length)
    },
  }
}

function lookAt(text: string, index: number, isInCode: boolean, isComplete: boolean): Found {
  const at = (expression: RegExp) => {
    expression.lastIndex = index
    return expression.exec(text)
  }
  const name = isComplete ? undefined : at(OPEN_NAME)?.[1]
  if (name !== undefined && beginsCall(name)) return { until: ANYTHING }
  if (at(CALL)) return 'call'
  if (isInCode) return 'text'

  const tag = at(TAG)?.[0]
  if (tag === undefined) return !isComplete && at(OPEN_TAG) ? { until: name ? /[^\w:.-]/ : /[<>`]/ } : 'text'
  const end = index + tag.length
  if (!CAN_WRAP.test(tag)) return { end }
  const next = text.slice(end).search(/\S/)
  if (next < 0) return isComplete ? { end } : { until: /\S/ }
  return '[{'.includes(text.charAt(end + next)) ? 'call' : { end }
}
