interface Request {
  readonly body: {
    readonly tools?: unknown
    readonly messages?: readonly { readonly content: string }[]
  }
}

/** Finds the answer of a connected service in the text for a model. */
const SHOWN = /\n\n\S+:\n([\s\S]*)\n\n<<<END UNTRUSTED CONTENT>>>$/

/** A model that looks into a connected service once, and then repeats word for word what it has read. */
export function telling({ body: { tools, messages } }: Request): string {
  const shown = messages?.at(-1)?.content ?? ''
  if (shown.startsWith('Choose the one tool')) return '{"tool": "answer_user"}'
  return tools ? 'I have seen enough.' : (SHOWN.exec(shown)?.[1] ?? shown)
}
