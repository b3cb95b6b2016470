import { jsonrepair } from 'jsonrepair'
import { messageOf } from '../../frame/errors/index.ts'

/** What a model has written: nothing about its fields is certain. */
export type Given = Readonly<Record<string, unknown>>

const STRINGS = /"(?:[^"\\]|\\.)*"/g

/**
 * The JSON object of an answer, whatever stands around it, or why there is none. Small faults of writing are put right; half
 * an object isn't taken for a whole one.
 */
export function objectIn(answer: string): Given | string {
  const text = answer.slice(answer.indexOf('{'), answer.lastIndexOf('}') + 1)
  if (!text) return 'No JSON in response'
  const signs = text.replace(STRINGS, '')
  if (signs.split('{').length > signs.split('}').length) return 'The JSON breaks off before its end'
  try {
    const parsed: unknown = JSON.parse(jsonrepair(text))
    return isObject(parsed) ? parsed : 'The JSON is not one object'
  } catch (error) {
    return messageOf(error)
  }
}

export const isObject = (value: unknown): value is Given =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
