import { chunksOf, textOf, type Wire } from './reply.ts'

const chunk = (model: string, delta: object, finish_reason: string | null = null) =>
  `data: ${JSON.stringify({
    id: 'chatcmpl-01',
    object: 'chat.completion.chunk',
    created: 1_780_000_000,
    model,
    choices: [{ index: 0, delta, logprobs: null, finish_reason }],
  })}\n\n`

/** The interface of chat completions, which most vendors share. */
export const openAIWire: Wire = {
  type: 'text/event-stream; charset=utf-8',

  stream: (reply, model) => [
    [chunk(model, { role: 'assistant', content: '' })],
    chunksOf(reply).map(content => chunk(model, { content })),
    [chunk(model, {}, reply.cutOff ? 'length' : 'stop'), 'data: [DONE]\n\n'],
  ],

  whole(reply, model) {
    const { tool, usage } = reply
    const call = tool && {
      id: 'call_01',
      type: 'function',
      function: { name: tool.name, arguments: JSON.stringify(tool.input) },
    }
    return {
      id: 'chatcmpl-01',
      object: 'chat.completion',
      created: 1_780_000_000,
      model,
      choices: [
        {
          index: 0,
          message: { role: 'assistant', content: textOf(reply) || null, ...(call && { tool_calls: [call] }) },
          logprobs: null,
          finish_reason: tool ? 'tool_calls' : 'stop',
        },
      ],
      usage: { prompt_tokens: usage?.input ?? 0, completion_tokens: usage?.output ?? 0 },
    }
  },

  refusal: (status, message) => ({
    error: {
      message,
      type: 'invalid_request_error',
      param: null,
      code: status === 401 ? 'invalid_api_key' : null,
    },
  }),

  models: ids => ({
    object: 'list',
    data: ids.map(id => ({ id, object: 'model', created: 1_780_000_000, owned_by: 'system' })),
  }),
}
