import { clipLine, fold } from '../../../frame/text/index.ts'
import { type Given, isObject } from '../../../models/asking/index.ts'

/** A text from the model's answer. Dots that it has only copied from an example are removed. */
export const textInAnswer = (value: unknown): string =>
  ['string', 'number', 'boolean'].includes(typeof value)
    ? String(value)
        .trim()
        .replace(/^(\.\.\.|…)$/, '')
    : ''

/** A title from the answer, on one line and not too long. */
export const titleInAnswer = (value: unknown): string => clipLine(textInAnswer(value), 200)

export const objectsIn = (value: unknown): Given[] => (Array.isArray(value) ? value.filter(isObject) : [])

/** A whole number from the answer; undefined if it isn't one. */
export function numberIn(value: unknown): number | undefined {
  const number = textInAnswer(value) === '' ? Number.NaN : Number(value)
  return Number.isInteger(number) ? number : undefined
}

/** One of several words, in capitals or not. */
export const wordIn = <Word extends string>(value: unknown, words: readonly Word[]): Word | undefined =>
  words.find(word => word.toLowerCase() === textInAnswer(value).toLowerCase())

/** A reference from the answer. Models also write "null" as a text. */
export const referenceIn = (value: unknown): string => textInAnswer(value).replace(/^(null|none)$/i, '')

export const textsIn = (value: unknown): string[] =>
  Array.isArray(value) ? value.map(referenceIn).filter(Boolean) : []

/** The entry that a model means, by its id or its name. */
export const entryNamed = <Field extends string, Each extends Readonly<Record<Field, string>>>(
  reference: string,
  all: readonly Each[],
  ...fields: readonly Field[]
): Each | undefined =>
  reference ? all.find(each => fields.some(field => fold(each[field]) === fold(reference))) : undefined
