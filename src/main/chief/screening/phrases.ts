/** Finds any of these as whole words, in any letter case. */
export const anyOf = (...phrases: readonly string[]): RegExp =>
  new RegExp(`(?<!\\w)(?:${phrases.join('|')})(?!\\w)`, 'i')
