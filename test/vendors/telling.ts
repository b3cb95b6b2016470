interface Request {
  readonly body: {
    readonly tools?: readonly { readonly name?: string; readonly function?: { readonly name: string } }[]
    readonly messages?: readonly { readonly content: string }[]
  }
}

/** Finds the answer of a connected service in the text for a model. */
const SHOWN = /\n\n\S+:\n([\s\S]*)\n\n<<<END UNTRUSTED CONTENT>>>$/

/** A model that looks into a connected service once, and then repeats word for word what it has read. */
export function telling({ body: { tools, messages } }: Request) {
  const shown = messages?.at(-1)?.content ?? ''
  if (shown.startsWith('Choose the one tool')) return '{"tool": "answer_user"}'
  const name = tools
    ?.map(tool => tool.function?.name ?? tool.name)
    .find(each => each?.startsWith('answer_user'))
  if (name) return { tool: { name, input: {} } }
  return tools ? 'I have seen enough.' : (SHOWN.exec(shown)?.[1] ?? shown)
}
