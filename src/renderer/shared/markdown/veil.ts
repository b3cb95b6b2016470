/**
 * From here on lie the signs that stand in for those of ASCII. Nobody writes them, and they mean nothing in Markdown.
 */
const VEILED = 0x10ff00

/** Formulas as models mark them. Their length is limited, or a text with many beginnings would keep the page busy. */
const FORMULAS = [
  /(?<!\\)\$\$(?:(?!\n\s*[\n>])[^$`]){1,1000}\$\$/g,
  /(?<!\\)\\\((?:(?!\n\s*[\n>])[^`]){1,1000}?\\\)/g,
  // Without a sign of mathematics, the brackets only keep a text from being a link.
  /(?<!\\)\\\[(?=[^\]]{0,1000}[\\^_=+*/<>{}])(?:(?!\n\s*[\n>])[^`]){1,1000}?\\\]/g,
  // Not from one amount to the next, as in "**$5** or 6$".
  /(?<![\p{L}\p{N}\\$])\$(?![\s$])(?:(?!\*\*|\]\()[^$`\n])+(?<!\s)\$(?![\p{L}\p{N}$])/gu,
]

/** Stars that multiply: beside a figure, or between brackets. Two of them are a power. */
const TIMES =
  /(?<=\d)\*{1,2}(?=\d)|(?<=\b[a-z])\*\*(?=\d+\b(?!\*))|(?<=\d)\*(?=[a-z(])|(?<=[a-z)])\*(?=\d)|(?<=\))\*(?=\()/gi

/**
 * A star between letters multiplies, too, as in "length*width". But it can also end what a star before the word has
 * begun: "*un*happy".
 */
const BETWEEN_WORDS = /((?<![\p{L}\p{N}*])\*[^\s*][^*\n]*\*)|(?<=[a-z])\*(?=[a-z])/giu

/** Any file in any folder: "src/**" and "*.ts" with a slash between them. */
const ANY_FILE = /(?<=\/)\*{1,2}(?=[./])|\*\*(?=\/\*)/g

/** A name in code, such as "__init__.py" or "__enter__()". */
const CODE_NAME = /(?<!\w)__\w{1,100}__(?=\.[a-z]|\()/g

/** In a path of Windows, a backslash before a point or a line belongs to the name: "C:\\Users\\Ada\\.config". */
const BACKSLASH = /(?<=(?<![\p{L}\p{N}])[a-z]:(?:\\[^\s\\`*]{1,100}){0,20})\\(?:[*_]|(?=[.([{$%&+#~@!-]))/giu

/**
 * Markdown takes no stars for emphasis between a sign and a letter, as in "は**「価格」**です" or "**Note:**this". Brackets
 * of ASCII stay out of it: (a+b)**n.
 */
const BESIDE_SIGN =
  /(?<=[\p{L}\p{N}]\*\*)(?=(?![([{])[\p{Ps}\p{Pi}"'][^*\n]{0,1000}\*\*)|(?=\*\*\p{L})(?<=\*\*[^*\n]{0,1000}[^\P{P})\]\\*])/gu

/** Stands between a star and a sign, so that Markdown sees the emphasis there. It is taken out again with the veil. */
const GAP = String.fromCodePoint(VEILED + 0x80)

/** Hides from Markdown what is to be read letter for letter: formulas, and products such as "3*4*5". */
export const veil = (text: string): string =>
  [...FORMULAS, TIMES, ANY_FILE, CODE_NAME, BACKSLASH]
    .reduce((rest, pattern) => rest.replace(pattern, hidden), text)
    .replace(BESIDE_SIGN, GAP)
    .replace(BETWEEN_WORDS, (found, emphasis) => (emphasis ? found : hidden(found)))

const hidden = (text: string) =>
  text.replace(/[\0-\x7f]/g, sign => String.fromCodePoint(VEILED + sign.charCodeAt(0)))

export const unveil = (text: string): string =>
  text
    .replaceAll(GAP, '')
    .replace(/[\u{10ff00}-\u{10ff7f}]/gu, sign => String.fromCharCode((sign.codePointAt(0) ?? 0) - VEILED))
