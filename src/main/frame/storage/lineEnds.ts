/** Puts a text into one line, for places where a line break would begin something else, such as the next entry. */
export const oneLine = (value: unknown): string => String(value).replace(/\s*[\r\n]+\s*/g, ' ')

/** Turns all line ends into those that text fields have, whichever a file uses. */
export const normalizeLineEndings = (text: string): string => text.replace(/\r\n?/g, '\n')
