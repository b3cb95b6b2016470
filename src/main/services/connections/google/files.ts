import { googleApi } from './request.ts'

interface NamedFile {
  readonly id: string
  readonly name: string
}

const ask = googleApi('google-apis')

/** The files in the user's Drive with these words in their names: of one type, such as "document", or of any. */
export async function findFiles(token: string, words: string, type = ''): Promise<readonly NamedFile[]> {
  const q = [
    `name contains '${words.replace(/[\\']/g, '\\$&')}'`,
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
