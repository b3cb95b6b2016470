import { type Given, isObject } from '../../models/index.ts'
import { clipLine, fold } from '../../text/index.ts'

/** Without the dots of an example that was only copied. */
export const textIn = (value: unknown): string =>
  ['string', 'number', 'boolean'].includes(typeof value)
    ? String(value)
        .trim()
        .replace(/^(\.\.\.|…)$/, '')
    : ''

/** On one line, and no longer than a title may be. */
export const titleIn = (value: unknown): string => clipLine(textIn(value), 200)

export const objectsIn = (value: unknown): Given[] => (Array.isArray(value) ? value.filter(isObject) : [])

/** Undefined if it is no whole number. */
export function numberIn(value: unknown): number | undefined {
  const number = textIn(value) === '' ? Number.NaN : Number(value)
  return Number.isInteger(number) ? number : undefined
}

/** One of a few words, in whatever capitals. */
export const wordIn = <Word extends string>(value: unknown, words: readonly Word[]): Word | undefined =>
  words.find(word => word.toLowerCase() === textIn(value).toLowerCase())

/** Models write "null" as a text, too. */
export const referenceIn = (value: unknown): string => textIn(value).replace(/^(null|none)$/i, '')

export const textsIn = (value: unknown): string[] =>
  Array.isArray(value) ? value.map(referenceIn).filter(Boolean) : []

/** What a model means: it may have copied an id or a name. */
export const named = <Field extends string, Each extends Readonly<Record<Field, string>>>(
  reference: string,
  all: readonly Each[],
  ...fields: readonly Field[]
): Each | undefined =>
  reference ? all.find(each => fields.some(field => fold(each[field]) === fold(reference))) : undefined
