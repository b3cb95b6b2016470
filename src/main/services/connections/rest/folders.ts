import { namingRefusal } from '../refusals.ts'
import type { Capability } from './capability.ts'
import { httpRequest, type Input } from './execute.ts'

/** What Microsoft lists among all other mail, though nobody counts it as such. */
const HIDDEN = ['deleteditems', 'junkemail']

interface Mail {
  readonly parentFolderId?: string
}

/**
 * Says of the entries of a list whether they are deleted mail or junk. Microsoft lists all folders, and only an id tells them
 * apart. A search that names a folder gets what it wants.
 */
export async function hiddenIn(
  { id, baseUrl, headers }: Capability,
  input: Input,
  token: string,
): Promise<(entry: unknown) => boolean> {
  if (id !== 'me.messages.list' || /parentFolderId/i.test(String(input.$filter))) return () => false
  const ids = await Promise.all(
    HIDDEN.map(async name => {
      const address = `${baseUrl}/me/mailFolders/${name}`
      const asked = httpRequest({ service: 'Microsoft 365', method: 'GET', address, headers }, token)
      return ((await namingRefusal(id, asked)) as { readonly id?: string }).id
    }),
  )
  return entry => ids.includes((entry as Mail).parentFolderId ?? '')
}
