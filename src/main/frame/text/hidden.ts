/**
 * A text without signs that models read and nobody sees: a second alphabet, letters hidden in the forms of others, and
 * signs that turn the order around.
 */
export const withoutHidden = (text: string): string =>
  text.replace(
    /[\u{e0000}-\u{e007f}\u202a-\u202e\u2066-\u2069]+|(?<=[\ufe00-\ufe0f\u{e0100}-\u{e01ef}])[\ufe00-\ufe0f\u{e0100}-\u{e01ef}]+/gu,
    '',
  )
