import { chunksOf, endOf, type Reply, textOf, type Wire } from './reply.ts'

/** The signature of a thought, by which the vendor recognises it later. */
export const signatureOf = (thinking: string) => Buffer.from(`EqQB ${thinking}`).toString('base64')

let calls = 0

const event = (type: string, fields: object = {}) =>
  `event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`

const start = (index: number, content_block: object) => event('content_block_start', { index, content_block })
const delta = (index: number, delta: object) => event('content_block_delta', { index, delta })
const stop = (index: number) => event('content_block_stop', { index })

const message = ({ usage }: Reply, model: string, content: unknown[], stop_reason: string | null) => ({
  id: 'msg_01',
  type: 'message',
  role: 'assistant',
  model,
  content,
  stop_reason,
  stop_sequence: null,
  stop_details: stop_reason === 'refusal' ? { type: 'refusal', category: null, explanation: null } : null,
  usage: {
    input_tokens: (usage?.input ?? 0) - (usage?.cached ?? 0),
    cache_read_input_tokens: usage?.cached ?? 0,
    cache_creation_input_tokens: 0,
    output_tokens: usage?.output ?? 0,
  },
})

const reasonOf = (reply: Reply) =>
  endOf(reply, {
    whole: 'end_turn',
    length: 'max_tokens',
    refused: 'refusal',
    full: 'model_context_window_exceeded',
  })

/** The parts that a web search at the vendor adds to its answer. */
const search = [
  { type: 'server_tool_use', id: 'srvtoolu_01', name: 'web_search', input: { query: 'lamps' } },
  {
    type: 'web_search_tool_result',
    tool_use_id: 'srvtoolu_01',
    content: [{ type: 'web_search_result', url: 'https://lamps.example/green', title: 'Lamps' }],
  },
]

export const anthropicWire: Wire = {
  type: 'text/event-stream; charset=utf-8',

  stream(reply, model) {
    const { thinking, usage } = reply
    const index = thinking ? 1 : 0
    const thought = thinking
      ? [
          start(0, { type: 'thinking', thinking: '', signature: '' }),
          ...chunksOf({ text: thinking }).map(text => delta(0, { type: 'thinking_delta', thinking: text })),
          delta(0, { type: 'signature_delta', signature: signatureOf(thinking) }),
          stop(0),
        ]
      : []
    const empty = message({ usage: usage && { ...usage, output: 1 } }, model, [], null)
    return [
      [
        event('message_start', { message: empty }),
        event('ping'),
        ...thought,
        start(index, { type: 'text', text: '' }),
      ],
      chunksOf(reply).map(text => delta(index, { type: 'text_delta', text })),
      [
        stop(index),
        event('message_delta', {
          delta: { stop_reason: reasonOf(reply), stop_sequence: null },
          usage: { output_tokens: usage?.output ?? 0 },
        }),
        event('message_stop'),
      ],
    ]
  },

  whole(reply, model) {
    const { thinking, tool, acts = tool ? [tool] : [], search: state } = reply
    const text = textOf(reply)
    const content = [
      ...(thinking ? [{ type: 'thinking', thinking, signature: signatureOf(thinking) }] : []),
      ...(state ? search : []),
      ...(text ? [{ type: 'text', text, citations: null }] : []),
      ...acts.map(call => ({ type: 'tool_use', id: `toolu_${++calls}`, ...call })),
    ]
    const isActing = acts.length > 0 && !reply.cutOff
    const reason = state === 'paused' ? 'pause_turn' : isActing ? 'tool_use' : reasonOf(reply)
    return message(reply, model, content, reason)
  },

  models: models => ({
    data: models.map(({ id }) => ({
      type: 'model',
      id,
      display_name: id,
      created_at: '2026-01-01T00:00:00Z',
    })),
    has_more: false,
    first_id: models[0]?.id ?? null,
    last_id: models.at(-1)?.id ?? null,
  }),
}
