export interface MessagePart {
  readonly mimeType?: string
  /** Of an attachment; else empty. */
  readonly filename?: string
  readonly headers?: readonly { readonly name: string; readonly value: string }[]
  readonly body?: { readonly data?: string }
  readonly parts?: readonly MessagePart[]
}

/** A message as Gmail gives it, as far as it is read. */
export interface GmailMessage {
  readonly id: string
  readonly threadId: string
  readonly labelIds?: readonly string[]
  readonly snippet?: string
  readonly payload?: MessagePart
}

/** Answers each header by its name, however written; nothing for one that isn't there. */
export function headersOf({ payload }: GmailMessage): (name: string) => string {
  const headers = payload?.headers ?? []
  return name => headers.find(header => header.name.toLowerCase() === name.toLowerCase())?.value ?? ''
}
