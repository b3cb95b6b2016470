import { partsOf } from '../../frame/text/index.ts'
import { type Known, strayAddresses } from './addresses.ts'

/** The text of a link up to its end, and the address behind it, which may hold brackets of its own. */
const LINK = /(?:!?\[([^[\]]+))?\](?=\(\s*<?((?:[^\s<>()]|\([^\s<>()]*\))+))/g

/**
 * Shows the whole address in place of each link that a model has made up after it had read what strangers wrote: a press
 * on “Compare prices” could carry away what it knows.
 */
export function withOpenAddresses(text: string, heard: Known): string {
  const parts = partsOf(text)
  const addresses = parts.flatMap(part =>
    part.isCode ? [] : [...part.text.matchAll(LINK)].map(([, , address = '']) => address),
  )
  if (addresses.length === 0) return text
  const stray = strayAddresses(addresses, heard)
  /** An address in disguise, such as “http&colon;”, is none that was read. */
  const isKnown = (address: string) =>
    /^https?:\/\/[^&\\]*(?:&\w+=[^&\\]*)*$/i.test(address)
      ? !stray.includes(address)
      : !/[:&\\]/.test(address)
  return parts
    .map(part =>
      part.isCode
        ? part.text
        : part.text.replace(LINK, (link, label = link, address) => (isKnown(address) ? link : `${label} `)),
    )
    .join('')
}
