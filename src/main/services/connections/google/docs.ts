import { address } from '../../../frame/addresses/index.ts'
import { googleApi } from './request.ts'

const ask = googleApi('google-docs')
const pathOf = (documentId: string) => `/v1/documents/${encodeURIComponent(documentId)}`

/** Creates a document. Answers its id, and the address at which the user edits it. */
export async function createDocument(token: string, title: string): Promise<{ id: string; url: string }> {
  const created = await ask<{ documentId?: string }>('createDocument', token, '/v1/documents', { title })
  const id = created.documentId ?? ''
  return { id, url: `${address('google-editors')}/document/d/${id}/edit` }
}

/** A document with all its tabs. Only the first one is changed. */
export const getDocument = (token: string, documentId: string): Promise<unknown> =>
  ask('getDocument', token, `${pathOf(documentId)}?includeTabsContent=true`)

export async function appendTextToDocument(
  token: string,
  documentId: string,
  content: string,
): Promise<unknown> {
  const end = await endOf('getDocBodyForAppend', token, documentId, 1)
  const insertText = { location: { index: Math.max(end - 1, 1) }, text: `\n${content}` }
  return ask('appendTextToDocument', token, `${pathOf(documentId)}:batchUpdate`, {
    requests: [{ insertText }],
  })
}

export async function replaceDocumentContent(
  token: string,
  documentId: string,
  content: string,
): Promise<unknown> {
  // Google doesn't let the last line break be deleted.
  const endIndex = (await endOf('getDocBodyForReplace', token, documentId, 2)) - 1
  const requests = [
    ...(endIndex > 1 ? [{ deleteContentRange: { range: { startIndex: 1, endIndex } } }] : []),
    ...(content ? [{ insertText: { location: { index: 1 }, text: content } }] : []),
  ]
  // Google refuses an empty list of changes.
  if (requests.length === 0) return {}
  return ask('replaceDocumentContent', token, `${pathOf(documentId)}:batchUpdate`, { requests })
}

/** Changes a document as it was when it was read, or not at all. */
export const changeDocument = (
  token: string,
  documentId: string,
  requiredRevisionId: string | undefined,
  ...requests: readonly object[]
): Promise<unknown> =>
  ask('changeDocument', token, `${pathOf(documentId)}:batchUpdate`, {
    requests,
    writeControl: { requiredRevisionId },
  })

interface Body {
  readonly body?: { readonly content?: readonly { readonly endIndex?: number }[] }
}

/** The end of a document's text, with its last line break. */
async function endOf(operation: string, token: string, documentId: string, empty: number): Promise<number> {
  const { body } = await ask<Body>(operation, token, `${pathOf(documentId)}?fields=body.content`)
  return body?.content?.at(-1)?.endIndex ?? empty
}
