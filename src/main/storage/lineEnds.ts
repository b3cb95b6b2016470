/** For a place where a line break would begin something else, such as the next entry. */
export const oneLine = (value: unknown): string => String(value).replace(/\s*[\r\n]+\s*/g, ' ')

/** As the system's own texts and text fields have them, whatever line ends a file has. */
export const normalizeLineEndings = (text: string): string => text.replace(/\r\n?/g, '\n')
