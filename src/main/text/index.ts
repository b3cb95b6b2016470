/** The first so many characters; never half an emoji, which vendors refuse. */
export const firstPart = (text: string, length: number): string =>
  text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '')

/** The same on one line. */
export const firstWords = (text: string, length: number): string =>
  firstPart(text.replace(/\s+/g, ' ').trim(), length)

/** At most this many characters, the last of them an ellipsis where something was cut. */
export const clip = (text: string, length: number): string =>
  text.length <= length ? text : `${firstPart(text, length - 1)}…`
