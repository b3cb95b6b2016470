/** Signs that nobody writes, and that mean nothing in Markdown, in place of those of ASCII. */
const VEILED = 0x10ff00

const FORMULAS = [
  /(?<!\\)\$\$(?:(?!\n\s*[\n>])[^$`])+\$\$/g,
  /(?<!\\)\\\((?:(?!\n\s*[\n>])[^`])+?\\\)/g,
  // Without a sign of mathematics, the brackets only keep a text from being a link.
  /(?<!\\)\\\[(?=[^\]]*[\\^_=+*/<>{}])(?:(?!\n\s*[\n>])[^`])+?\\\]/g,
  // Not from one amount to the next, as in "**$5** or 6$".
  /(?<![\p{L}\p{N}\\$])\$(?![\s$])(?:(?!\*\*|\]\()[^$`\n])+(?<!\s)\$(?![\p{L}\p{N}$])/gu,
]

/** Stars that multiply: beside a figure, or between variables or brackets. Two of them are a power. */
const TIMES =
  /(?<=\d)\*{1,2}(?=\d)|(?<=\d)\*(?=[a-z(])|(?<=[a-z)])\*(?=\d)|(?<=\b[a-z])\*(?=[a-z]\b)|(?<=\))\*(?=\()/gi

/** Hides from Markdown what is to be read letter for letter: formulas, and products such as "3*4*5". */
export const veil = (text: string): string =>
  [...FORMULAS, TIMES].reduce((rest, pattern) => rest.replace(pattern, hidden), text)

const hidden = (text: string) =>
  text.replace(/[\0-\x7f]/g, sign => String.fromCodePoint(VEILED + sign.charCodeAt(0)))

export const unveil = (text: string): string =>
  text.replace(/[\u{10ff00}-\u{10ff7f}]/gu, sign => String.fromCharCode((sign.codePointAt(0) ?? 0) - VEILED))
