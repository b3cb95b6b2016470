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
  const listed = [...description.matchAll(/^\s*- "([^"]+)"/gm)].map(([, value = '']) => value)
  const values = allowed ?? listed
  return {
    type,
    ...(first && { description: first.replace(/\.$/, '') }),
    ...(type === 'string' && values.length > 0 && { enum: values }),
  }
}

/** Whether a field is one to fill in. Of many, Google says in words alone that only it sets them, or that they are of old. */
export const isForUse = ({ readOnly, description = '' }: Described): boolean =>
  !readOnly &&
  !splitSentences(description).some(sentence => /^((Read-only|Output only)\.$|Deprecated\b)/i.test(sentence))
