import { withServiceToken } from '../accessToken.ts'
import { readPages } from '../pagedLists.ts'
import { whenNotTooSoon } from '../refusals.ts'
import { googleApi } from './request.ts'

interface NamedFile {
  readonly id: string
  readonly name: string
  /** Missing for what lies in a company's shared drives, which belongs to nobody. */
  readonly ownedByMe?: boolean
  readonly viewedByMe?: boolean
  readonly modifiedByMe?: boolean
}

interface FilePage {
  readonly files?: readonly NamedFile[]
  readonly nextPageToken?: string
}

const ask = googleApi('google-apis')

/** A condition in the form in which Drive searches. */
export const nameContains = (words: string): string => `name contains '${words.replace(/[\\']/g, '\\$&')}'`

/** With these, Google also lists what lies in a company's shared drives. */
export const IN_ALL_DRIVES = { supportsAllDrives: 'true', includeItemsFromAllDrives: 'true' }

/** The most files that Google gives at once, and more than share a word in their names. */
const [LARGEST_PAGE, ENOUGH] = [1000, 10_000]

/** The files in the user's Drive with these words in their names: of one type, such as "document", or of any. */
export async function findFiles(token: string, words: string, type = ''): Promise<readonly NamedFile[]> {
  const q = [
    nameContains(words),
    'trashed=false',
    ...(type ? [`mimeType='application/vnd.google-apps.${type}'`] : []),
  ].join(' and ')
  const fields = 'nextPageToken,files(id,name,ownedByMe,viewedByMe,modifiedByMe)'
  const { entries } = await readPages(ENOUGH, async (pageToken = '') => {
    const query = new URLSearchParams({ q, fields, pageSize: String(LARGEST_PAGE), ...IN_ALL_DRIVES })
    if (pageToken) query.set('pageToken', pageToken)
    const { files = [], nextPageToken } = await ask<FilePage>('findFiles', token, `/drive/v3/files?${query}`)
    return { entries: files, next: nextPageToken }
  })
  return entries
}

/** Whether others have only shared a file, and the user has neither opened nor changed it. Anybody can do that to anybody. */
export const isOnlyShared = ({ ownedByMe, viewedByMe, modifiedByMe }: NamedFile): boolean =>
  ownedByMe === false && !viewedByMe && !modifiedByMe

/**
 * Whether a file lies in the bin. Google goes on writing into it there, until it is gone for good. Drive may not be asked by
 * everybody who may write: then nobody knows.
 */
export async function isInBin(credentialId: string, id: string, signal: AbortSignal): Promise<boolean> {
  const path = `/drive/v3/files/${encodeURIComponent(id)}?fields=trashed&supportsAllDrives=true`
  const look = () =>
    withServiceToken(credentialId, token => ask<{ readonly trashed?: boolean }>('isInBin', token, path))
  try {
    return (await whenNotTooSoon(look, signal, () => true)).trashed === true
  } catch (error) {
    signal.throwIfAborted()
    console.warn('[Google] Drive doesn’t say whether a file lies in the bin:', error)
    return false
  }
}
