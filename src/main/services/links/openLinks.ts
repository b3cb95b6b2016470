import { splitAtCode } from '../../frame/text/index.ts'
import { type Known, strayAddresses } from './addresses.ts'

/** The text of a link up to its end, with the bracket behind which its address begins. */
const LINK = /(?:!?\[([^[\]]+))?\](?=\()/g

/** An address that is longer isn't read to its end. Nobody has named one. */
const LONGEST = 3000

/**
 * Shows the whole address in place of each link that a model has made up after it had read what strangers wrote: a press
 * on “Compare prices” could carry away what it knows.
 */
export function withOpenAddresses(text: string, heard: Known): string {
  const addresses = [...text.matchAll(LINK)].map(({ 0: link, index }) =>
    addressAt(text, index + link.length + 1),
  )
  const { now, before, shown = [] } = heard
  if (addresses.length === 0 || [...now, ...before, ...shown].length === 0) return text
  const stray = strayAddresses(addresses, heard)
  /**
   * An address in disguise, such as “http&colon;”, is none that was read. What can't begin one leads nowhere: it is code,
   * such as the groups in “[a-z](\d+)” and “["'](https?:…)”.
   */
  const isKnown = (address: string) =>
    /^https?:\/\/[^&\\\s]*(?:&\w+=[^&\\\s]*)*$/i.test(address)
      ? !stray.includes(address)
      : !/^[a-z&][\w+.&#;\\-]*[:&]/i.test(address)
  let next = 0
  return splitAtCode(text)
    .map(part =>
      part.text.replace(LINK, (link, label = link) => {
        if (isKnown(addresses[next++] ?? '')) return link
        // What looks like code may be none for the page. If it is, a blank does no harm there.
        return part.isCode ? `${link} ` : `${label} `
      }),
    )
    .join('')
}

/** The address that begins here, as Markdown reads it: in angle brackets, or up to the bracket that ends the link. */
function addressAt(text: string, from: number): string {
  const rest = text.slice(from, from + LONGEST).trimStart()
  if (rest.startsWith('<')) return /^<((?:[^<>\\\n]|\\.)*)/.exec(rest)?.[1] ?? ''
  let open = 0
  const end = [...rest.matchAll(/\\.|[()\0- ]/g)].find(({ 0: sign }) => {
    if (sign === '(') open++
    if (sign === ')') open--
    return open < 0 || sign <= ' '
  })
  return rest.slice(0, end?.index)
}
