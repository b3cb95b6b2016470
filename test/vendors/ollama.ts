import { type Call, chunksOf, type Reply, textOf, type Wire } from './reply.ts'

function record(model: string, message: object, done?: Reply) {
  return {
    model,
    created_at: '2026-01-01T00:00:00.000000Z',
    message: { role: 'assistant', content: '', ...message },
    done: done !== undefined,
    ...(done && {
      done_reason: done.cutOff ? 'length' : 'stop',
      total_duration: 5_000_000,
      prompt_eval_count: done.usage?.input,
      eval_count: done.usage?.output,
    }),
  }
}

const line = (...fields: Parameters<typeof record>) => `${JSON.stringify(record(...fields))}\n`

const callOf = ({ name, input }: Call) => ({ id: 'call_01', function: { index: 0, name, arguments: input } })

export const ollamaWire: Wire = {
  type: 'application/x-ndjson',
  stream: (reply, model) => [
    chunksOf({ text: reply.thinking }).map(thinking => line(model, { thinking })),
    [
      ...chunksOf(reply).map(content => line(model, { content })),
      ...(reply.tool ? [line(model, { tool_calls: [callOf(reply.tool)] })] : []),
    ],
    [line(model, {}, reply)],
  ],
  whole: (reply, model) => record(model, { content: textOf(reply) }, reply),
  models: models => ({
    models: models.map(({ id, remote }) => ({
      name: id,
      model: id,
      ...(remote && { remote_model: id.replace(/[:-]cloud$/, ''), remote_host: 'https://ollama.com:443' }),
      size: remote ? 384 : 1_000_000_000,
    })),
  }),
}
