import { chunksOf, textOf, type Wire } from './reply.ts'

const record = (model: string, content: string, done: boolean, cutOff = false) => ({
  model,
  created_at: '2026-01-01T00:00:00.000000Z',
  message: { role: 'assistant', content },
  done,
  ...(done && { done_reason: cutOff ? 'length' : 'stop', total_duration: 5_000_000, eval_count: 5 }),
})

const line = (...fields: Parameters<typeof record>) => `${JSON.stringify(record(...fields))}\n`

export const ollamaWire: Wire = {
  type: 'application/x-ndjson',
  stream: (reply, model) => [
    [],
    chunksOf(reply).map(text => line(model, text, false)),
    [line(model, '', true, reply.cutOff)],
  ],
  whole: (reply, model) => record(model, textOf(reply), true),
  refusal: (_status, error) => ({ error }),
  models: ids => ({ models: ids.map(name => ({ name, model: name, size: 1_000_000_000 })) }),
}
