import { googleApi } from './request.ts'

interface NamedFile {
  readonly id: string
  readonly name: string
}

const ask = googleApi('google-apis')

/** A condition in the form in which Drive searches. */
export const nameContains = (words: string): string => `name contains '${words.replace(/[\\']/g, '\\$&')}'`

/** The files in the user's Drive with these words in their names: of one type, such as "document", or of any. */
export async function findFiles(token: string, words: string, type = ''): Promise<readonly NamedFile[]> {
  const q = [
    nameContains(words),
    'trashed=false',
    ...(type ? [`mimeType='application/vnd.google-apps.${type}'`] : []),
  ].join(' and ')
  const query = new URLSearchParams({ q, fields: 'files(id,name)', pageSize: '50' })
  const { files = [] } = await ask<{ files?: readonly NamedFile[] }>(
    'findFiles',
    token,
    `/drive/v3/files?${query}`,
  )
  return files
}
