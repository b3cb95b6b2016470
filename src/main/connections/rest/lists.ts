import { type Item, listNameIn } from '../items.ts'
import { readPages, toldAs } from '../lists.ts'
import { carryOut } from '../refusals.ts'
import type { Capability } from './capability.ts'
import { type CapabilityRequest, httpRequest, type Input, requestWith } from './execute.ts'

/** Where services are told how much they answer at once. */
const SIZES = ['maxResults', 'pageSize', '$top']
/** What each of them takes. */
const LARGEST_PAGE = 100

/** Nothing for what is no list. */
export const sizeFieldOf = ({ httpMethod, queryParams }: Capability): string | undefined =>
  httpMethod === 'GET' ? queryParams.find(({ name }) => SIZES.includes(name))?.name : undefined

interface Page {
  readonly nextPageToken?: string
  readonly '@odata.nextLink'?: string
}

/** The address of what follows an answer, if anything does. */
export function addressAfter(
  last: CapabilityRequest,
  { baseUrl }: Capability,
  answer: unknown,
): string | undefined {
  const { nextPageToken, '@odata.nextLink': link } = (answer ?? {}) as Page
  // The user's token is for the service alone.
  if (link?.startsWith(`${baseUrl}/`)) return link
  if (!nextPageToken) return undefined
  const address = new URL(last.address)
  address.searchParams.set('pageToken', nextPageToken)
  return address.href
}

/** What the first answer says, with the entries of all pages up to so many. */
export async function readList(
  capability: Capability,
  input: Input,
  most: number,
  token: string,
): Promise<unknown> {
  const size = sizeFieldOf(capability)
  let request = requestWith(capability, { ...input, ...(size && { [size]: Math.min(most, LARGEST_PAGE) }) })
  let first: unknown
  let name: string | undefined
  const listed = await readPages(most, async address => {
    if (address) request = { ...request, address }
    const answer = await carryOut(capability.id, httpRequest(request, token))
    first ??= answer
    name ??= listNameIn(answer)
    const entries = name ? ((answer as Item)[name] as unknown[] | undefined) : undefined
    return { entries: entries ?? [], next: addressAfter(request, capability, answer) }
  })
  if (!name) return first
  const { nextPageToken, '@odata.nextLink': link, [name]: entries, ...about } = first as Page & Item
  return { ...about, ...toldAs(name, listed) }
}
