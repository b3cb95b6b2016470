const number = new Intl.NumberFormat(undefined, { numberingSystem: 'latn' })

/** A count as the user's region writes it, always with the digits 0 to 9, since the text around it is English. */
export const grouped = (count: number): string => number.format(count)
