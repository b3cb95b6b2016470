/**
 * Only an “@” begins a search: a page with long rows of signs would hold up the whole application. Scripts without small letters
 * need no blank around an address, and other languages add endings to it, as in “bob@firm.example-nek”. Rare signs are read, too:
 * strangers choose their addresses, and “bob~@firm.example” gets mails.
 */
const ADDRESS =
  /@(?<=([\p{Ll}\d][\p{Ll}\p{M}\d.+_%-]*|[\p{L}\p{N}][\p{L}\p{M}\p{N}.+_%-]*|[a-z\d_][\w.!"#$%&'*+=?^`{|}~-]*)@)(?:[\p{L}\p{M}\p{N}\p{So}_-]+\.)+(?:xn--[a-z\d-]+|[\p{Ll}\p{M}]+|[\p{L}\p{M}]+)/gu

/** Services' answers can stand in a text as JSON. The letters of a line's end or a “<” would belong to the address after it. */
const SIGN_IN_JSON = /\\(?:[nrt]|u[\da-f]{4})/g

/** A text in small letters and usual signs, without those that nobody sees. */
export const inPlainSigns = (text: string): string =>
  text
    // In parts, since a long row of accents takes minutes otherwise.
    .replace(/.{1,999}/gu, part => part.normalize('NFKC'))
    .replace(/\p{Cf}/gu, '')
    .toLowerCase()

/** The mail addresses in a text, in plain signs. */
export const mailsIn = (text: string): string[] => {
  const plain = inPlainSigns(text).replace(SIGN_IN_JSON, ' ')
  return [...new Set([...plain.matchAll(ADDRESS)].map(([place, name]) => name + place))]
}
