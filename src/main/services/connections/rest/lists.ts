import { HttpError } from '../../../frame/http/index.ts'
import { type Item, listNameIn } from '../items.ts'
import { readPages, toldAs } from '../pagedLists.ts'
import { namingRefusal } from '../refusals.ts'
import type { Capability } from './capability.ts'
import { type CapabilityRequest, httpRequest, type Input, requestWith } from './execute.ts'
import { hiddenIn } from './folders.ts'

/** Parameters that say how many entries a list has at once. */
const SIZES = ['maxResults', 'pageSize', '$top']
/** The most entries that all services accept, and the fewest: of some pages, most is left out, such as deleted mail. */
const [LARGEST_PAGE, SMALLEST_PAGE] = [100, 20]

/** The parameter for the number of entries; undefined if this isn't a list. */
export const sizeFieldOf = ({ httpMethod, queryParams }: Capability): string | undefined =>
  httpMethod === 'GET' ? queryParams.find(({ name }) => SIZES.includes(name))?.name : undefined

interface Page {
  readonly nextPageToken?: string
  readonly '@odata.nextLink'?: string
}

/** The address of the next page; undefined after the last. */
export function addressAfter(
  last: CapabilityRequest,
  { baseUrl }: Capability,
  answer: unknown,
): string | undefined {
  const { nextPageToken, '@odata.nextLink': link } = (answer ?? {}) as Page
  // A link to another host isn't followed, since the user's token would go along.
  if (link?.startsWith(`${baseUrl}/`)) return link
  if (!nextPageToken) return undefined
  const address = new URL(last.address)
  address.searchParams.set('pageToken', nextPageToken)
  return address.href
}

/** Reads a list page by page. The answer is that of the first page, with the entries of all pages, up to `most`. */
export async function readList(
  capability: Capability,
  input: Input,
  most: number,
  token: string,
): Promise<unknown> {
  const size = sizeFieldOf(capability)
  const atOnce = Math.min(Math.max(most, SMALLEST_PAGE), LARGEST_PAGE)
  const asked = { ...input, ...(size && { [size]: atOnce }) }
  let request = requestWith(capability, asked)
  const isHidden = await hiddenIn(capability, input, token)
  let first: unknown
  let name: string | undefined
  let order: string | undefined
  let leftOut: string | undefined
  const listed = await readPages(most, async address => {
    if (address) request = { ...request, address }
    const answer = await namingRefusal(capability.id, httpRequest(request, token)).catch(error => {
      if (address || !isTooComplex(error)) throw error
      request = requestWith(capability, { ...asked, $orderby: [] })
      order = 'the oldest first'
      return namingRefusal(capability.id, httpRequest(request, token))
    })
    first ??= answer
    name ??= listNameIn(answer)
    const all = name ? ((answer as Item)[name] as unknown[] | undefined) : undefined
    const entries = (all ?? []).filter(entry => !isHidden(entry))
    if (entries.length < (all ?? []).length) leftOut = LEFT_OUT
    return {
      entries: entries.filter(entry => !isBeside(entry as WholeDays, request)),
      next: addressAfter(request, capability, answer),
    }
  })
  if (!name) return first
  const { nextPageToken, '@odata.nextLink': link, [name]: entries, ...about } = first as Page & Item
  return {
    ...about,
    ...(order && { order }),
    ...(leftOut && { leftOut }),
    ...toldAs(name, listed),
  }
}

/** Or a search for junk would seem to have found none. */
const LEFT_OUT =
  'Some of this lies in the junk folder or is deleted, and isn’t listed here. Outlook shows it.'

interface WholeDays {
  readonly isAllDay?: boolean
  readonly start?: { readonly dateTime?: string }
  readonly end?: { readonly dateTime?: string }
}

/**
 * Whether an event lasts whole days of which none was asked for. Microsoft begins these in Greenwich, so a holiday would count
 * as one of the day after it as well.
 */
function isBeside({ isAllDay, start, end }: WholeDays, { address }: CapabilityRequest): boolean {
  const asked = new URL(address).searchParams
  const [from, to] = ['startDateTime', 'endDateTime'].map(name => Date.parse(asked.get(name) ?? ''))
  const midnightOf = (time: WholeDays['start']) => Date.parse(`${time?.dateTime?.slice(0, 10)}T00:00`)
  return isAllDay === true && (midnightOf(end) <= Number(from) || midnightOf(start) >= Number(to))
}

/** Microsoft sorts what some filters find, and refuses others. */
const isTooComplex = (error: unknown): boolean =>
  error instanceof HttpError && error.body.includes('InefficientFilter')
