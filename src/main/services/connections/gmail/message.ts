export interface MessagePart {
  readonly mimeType?: string
  /** The name of an attachment; empty for other parts. */
  readonly filename?: string
  readonly headers?: readonly { readonly name: string; readonly value: string }[]
  readonly body?: { readonly data?: string }
  readonly parts?: readonly MessagePart[]
}

/** The parts of Gmail's messages that are read. */
export interface GmailMessage {
  readonly id: string
  readonly threadId: string
  readonly labelIds?: readonly string[]
  readonly snippet?: string
  /** When Google has accepted it, in milliseconds. */
  readonly internalDate?: string
  readonly payload?: MessagePart
}

export const isDraft = ({ labelIds = [] }: GmailMessage): boolean => labelIds.includes('DRAFT')

/** Finds headers by name, in capitals or not. Missing ones are empty. */
export function headersOf({ payload }: GmailMessage): (name: string) => string {
  const headers = payload?.headers ?? []
  return name => headers.find(header => header.name.toLowerCase() === name.toLowerCase())?.value ?? ''
}
