interface Request {
  readonly body: {
    readonly tools?: unknown
    readonly messages?: readonly { readonly content: string }[]
  }
}

/** What a connected service has answered, as a model is shown it. */
const SHOWN = /\n\n\S+:\n([\s\S]*)\n\n<<<END UNTRUSTED CONTENT>>>$/

/** A model that has seen enough after one look into a connected service, and then repeats to the letter what it has seen. */
export function telling({ body: { tools, messages } }: Request): string {
  const shown = messages?.at(-1)?.content ?? ''
  if (shown.startsWith('Choose the one tool')) return '{"tool": "answer_user"}'
  return tools ? 'I have seen enough.' : (SHOWN.exec(shown)?.[1] ?? shown)
}
