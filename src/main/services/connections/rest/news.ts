import { DEFAULT_WS_ID } from '../../../frame/storage/index.ts'
import { withServiceToken } from '../accessToken.ts'
import { emailIn, isSameAccount } from '../accounts.ts'
import { listPlatformCredentials } from '../credentials.ts'
import { type Item, itemsIn } from '../items.ts'
import { namingRefusal } from '../refusals.ts'
import { getPlatformCredentialData } from '../secrets.ts'
import type { Capability } from './capability.ts'
import { type CapabilityRequest, httpRequest, type Input, inputFor, requestWithExactly } from './execute.ts'
import { hiddenIn } from './folders.ts'
import { addressAfter } from './lists.ts'

/** Parameters with which a service only lists what is new since a time. Other lists are read whole. */
const SINCE: Readonly<Record<string, (since: string) => Input>> = {
  'files.list': since => ({
    q: `createdTime > '${since}' and trashed=false`,
    orderBy: 'createdTime desc',
    // Each file of a colleague would start a run.
    includeItemsFromAllDrives: 'false',
  }),
  'events.list': since => ({ updatedMin: since }),
  'me.messages.list': since => ({ $filter: `receivedDateTime ge ${since} and isDraft eq false` }),
}

/** The most pages that are read, which is enough for some thousand entries. */
const MOST_PAGES = 50

/** The entries of an account's list that may be new since a time. Its parameters have their default values. */
export async function readNews(credentialId: string, capability: Capability, since: Date): Promise<Item[]> {
  const given = SINCE[capability.id]?.(since.toISOString())
  let next: CapabilityRequest | undefined = requestWithExactly(
    capability,
    inputFor(capability, '', undefined, given),
  )
  const isHidden = await withServiceToken(credentialId, token => hiddenIn(capability, {}, token))
  const items: Item[] = []
  for (let page = 0; next && page < MOST_PAGES; page++) {
    const request: CapabilityRequest = next
    const asked = withServiceToken(credentialId, token => httpRequest(request, token))
    const answer = await namingRefusal(capability.id, asked)
    items.push(...itemsIn(answer).filter(item => !isHidden(item)))
    const address = addressAfter(request, capability, answer)
    next = address ? { ...request, address } : undefined
  }
  return items.filter(item => !isSentByUser(credentialId, item) || isToUser(credentialId, item))
}

interface Recipient {
  readonly emailAddress?: { readonly address?: string }
}

interface Mail {
  readonly from?: Recipient
  readonly toRecipients?: readonly Recipient[]
}

/** Whether a mail with this sender comes from any of the user's accounts. */
export function isFromUser(from: string): boolean {
  const address = /<([^<>]*)>\s*$/.exec(from)?.[1] ?? from
  const own = listPlatformCredentials(DEFAULT_WS_ID).flatMap(
    ({ id, alias }) => getPlatformCredentialData(id)?.userEmail || emailIn(alias) || [],
  )
  return own.some(each => isSameAccount(each, address))
}

/** Whether the user has sent a mail. Microsoft also lists sent mail. */
const isSentByUser = (credentialId: string, { from }: Mail): boolean => isUser(credentialId, from)

/** One to themselves counts as received. */
const isToUser = (credentialId: string, { toRecipients = [] }: Mail) =>
  toRecipients.some(each => isUser(credentialId, each))

function isUser(credentialId: string, { emailAddress }: Recipient = {}): boolean {
  const { userEmail = '' } = getPlatformCredentialData(credentialId) ?? {}
  return emailAddress?.address?.toLowerCase() === userEmail.toLowerCase()
}
