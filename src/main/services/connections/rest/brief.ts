import { splitSentences } from '../../../frame/text/index.ts'

/** A field as a service describes it to programmers. */
interface Described {
  readonly type?: string
  readonly description?: string
  readonly enum?: readonly string[]
  readonly readOnly?: boolean
}

/**
 * What a model needs to know of a field: its meaning in a sentence, and the values that it can have. All that Google says
 * of an event is more than small models can hold.
 */
export function brief({ type = 'string', description = '', enum: allowed }: Described) {
  const sentences = splitSentences(description)
  // “Optional.” says too little.
  const first = sentences.slice(0, sentences.findIndex(sentence => sentence.includes(' ')) + 1).join(' ')
  const values = allowed ?? listedIn(description)
  return {
    type,
    ...(first && { description: first.replace(/\.$/, '') }),
    ...(type === 'string' && values.length > 0 && { enum: values }),
  }
}

/**
 * The values in a description: - "one", or * `one` in Drive’s. Where these say more of any, they are parts of longer values. Meet
 * lists the fields of a filter in the same way, with examples, but doesn’t call them values.
 */
function listedIn(description: string): readonly string[] {
  const quoted = [...description.matchAll(/^\s*- "([^"]+)"/gm)]
  const marked = [...description.matchAll(/\* `([^`]+)`(?=\s*(\S?))/g)]
  const isWhole =
    /\b(values|items)\b/.test(description) && marked.every(([, , next = '']) => /^(\*|[A-Z]|$)/.test(next))
  return (quoted.length > 0 ? quoted : isWhole ? marked : []).map(([, value = '']) => value)
}

/** Whether a field is one to fill in. Of many, Google says in words alone that only it sets them, or that they are of old. */
export const isForUse = ({ readOnly, description = '' }: Described): boolean =>
  !readOnly &&
  !splitSentences(description).some(sentence => /^((Read-only|Output only)\.$|Deprecated\b)/i.test(sentence))
