/** The first so many characters; never half an emoji, which vendors refuse. */
export const firstPart = (text: string, length: number): string =>
  text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '')

/** The same on one line. */
export const firstWords = (text: string, length: number): string =>
  firstPart(text.replace(/\s+/g, ' ').trim(), length)

export const shortId = (id: string): string => id.slice(0, 8)
