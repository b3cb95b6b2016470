/** For a place where a line break would begin something else, such as the next entry. */
export const oneLine = (value: unknown): string => String(value).replace(/\s*[\r\n]+\s*/g, ' ')
