import { chunksOf, endOf, type Reply, textOf, type Wire } from './reply.ts'

const chunk = (model: string, delta: object, finish_reason: string | null = null) =>
  `data: ${JSON.stringify({
    id: 'chatcmpl-01',
    object: 'chat.completion.chunk',
    created: 1_780_000_000,
    model,
    choices: [{ index: 0, delta, logprobs: null, finish_reason }],
  })}\n\n`

const usageOf = ({ usage, thinking }: Reply, model: string) => ({
  prompt_tokens: usage?.input ?? 0,
  completion_tokens: (usage?.output ?? 0) - (thinking && hidesThoughts(model) ? 1 : 0),
  total_tokens: (usage?.input ?? 0) + (usage?.output ?? 0),
})

/** Whether a model's thoughts are only counted in the sum of tokens, as one vendor does it. */
const hidesThoughts = (model: string) => /gemini/.test(model)

const reasonOf = (reply: Reply) =>
  reply.finish ??
  (reply.tool && 'function_call_filter: MALFORMED_FUNCTION_CALL') ??
  endOf(reply, { whole: 'stop', length: 'length', refused: 'content_filter', full: 'length' })

/** Whether a model sends its text as a list of parts. Only the thinking models of one vendor do. */
const sendsParts = (model: string) => model.startsWith('magistral')

/** Whether a model's stream ends with the whole answer once more. Those of one vendor do. */
const repeatsAll = (model: string) => /minimax/i.test(model)

const thought = (model: string, text: string) =>
  sendsParts(model)
    ? { content: [{ type: 'thinking', thinking: [{ type: 'text', text }] }] }
    : { reasoning_content: text }

const said = (model: string, text: string) => ({
  content: sendsParts(model) ? [{ type: 'text', text }] : text,
})

/** A call of a tool that the model wasn't offered. One vendor takes it out, and most send it in pieces. */
function stray({ tool }: Reply, model: string): string[] {
  if (!tool || hidesThoughts(model)) return []
  const input = JSON.stringify(tool.input)
  const half = Math.ceil(input.length / 2)
  const piece = (more: object) => chunk(model, { tool_calls: [{ index: 0, ...more }] })
  return [
    piece({
      id: 'call_01',
      type: 'function',
      function: { name: tool.name, arguments: input.slice(0, half) },
    }),
    piece({ function: { arguments: input.slice(half) } }),
  ]
}

const isEmpty = (input: unknown) => Object.keys(input ?? {}).length === 0

/** How one vendor names the pages of its search. */
const FOUND = {
  citations: ['https://lamps.example/green'],
  search_results: [{ title: 'Lamps', url: 'https://lamps.example/green' }],
}

/** The interface of chat completions, which most vendors share. */
export const openAIWire: Wire = {
  type: 'text/event-stream; charset=utf-8',

  stream: (reply, model) => [
    [
      chunk(model, { role: 'assistant', content: '' }),
      ...(hidesThoughts(model) ? [] : chunksOf({ text: reply.thinking })).map(text =>
        chunk(model, thought(model, text)),
      ),
    ],
    [...chunksOf(reply).map(text => chunk(model, said(model, text))), ...stray(reply, model)],
    [
      chunk(model, {}, reply.tool && !hidesThoughts(model) ? 'tool_calls' : reasonOf(reply)),
      ...(reply.search ? [`data: ${JSON.stringify({ model, choices: [], ...FOUND })}\n\n`] : []),
      ...(reply.usage
        ? [`data: ${JSON.stringify({ model, choices: [], usage: usageOf(reply, model) })}\n\n`]
        : []),
      ...(repeatsAll(model) ? [`data: ${JSON.stringify(openAIWire.whole(reply, model))}\n\n`] : []),
      'data: [DONE]\n\n',
    ],
  ],

  whole(reply, model) {
    const { tool, thinking } = reply
    // One vendor leaves out the type, and another the arguments where there are none.
    const call = tool && {
      id: 'call_01',
      ...(!/^mistral/.test(model) && { type: 'function' }),
      function: {
        name: tool.name,
        ...(!(/claude/.test(model) && isEmpty(tool.input)) && { arguments: JSON.stringify(tool.input) }),
      },
    }
    return {
      id: 'chatcmpl-01',
      object: 'chat.completion',
      created: 1_780_000_000,
      model,
      choices: [
        {
          index: 0,
          message: {
            role: 'assistant',
            content: textOf(reply) || null,
            ...(thinking && { reasoning_content: thinking }),
            ...(call && { tool_calls: [call] }),
          },
          logprobs: null,
          finish_reason: tool ? 'tool_calls' : reasonOf(reply),
        },
      ],
      usage: usageOf(reply, model),
    }
  },

  models: models => ({
    object: 'list',
    data: models.map(({ id }) => ({ id, object: 'model', created: 1_780_000_000, owned_by: 'system' })),
  }),
}
