/** At most this many characters, the last of them an ellipsis where something was cut. */
export function clip(text: string, length: number): string {
  if (text.length <= length) return text
  // Never half an emoji.
  return `${text.slice(0, length - 1).replace(/[\uD800-\uDBFF]$/, '')}…`
}
