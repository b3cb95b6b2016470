/*
 * Registers a backend for onnxruntime-web that passes the loading, running and release of models
 * to a worker as messages. Answers carry no id of their request, so `asked` is a queue: the worker
 * answers in the order in which it was asked, and each answer settles the oldest entry.
 */
import { type Backend, registerBackend, Tensor } from 'onnxruntime-web'
import { type Answer, type Opened, pack, type Request, unpack, type Values } from './modelMessages.ts'

let thread: Worker | undefined
/** Requests that haven't been answered yet. */
let asked: PromiseWithResolvers<Answer>[] = []

function start(): Worker {
  const started = new Worker(new URL('./modelThread.ts', import.meta.url), { type: 'module' })
  started.onmessage = ({ data }: MessageEvent<Answer>) => asked.shift()?.resolve(data)
  started.onerror = ({ message }) => {
    started.terminate()
    // The next request starts a new worker.
    thread = undefined
    // A terminated worker answers nothing, so without this the waiting calls would stay pending
    // forever.
    for (const { resolve } of asked) resolve({ error: `The detector of speech has failed (${message}).` })
    asked = []
  }
  return started
}

async function ask<Value extends Opened | Values>(request: Request): Promise<Value> {
  const waiting = Promise.withResolvers<Answer>()
  asked.push(waiting)
  thread ??= start()
  thread.postMessage(request)
  const answer = await waiting.promise
  if ('error' in answer) throw new Error(answer.error)
  return answer.value as Value
}

const inThread: Backend = {
  async init() {},
  async createInferenceSessionHandler(model) {
    const { id, ...description } = await ask<Opened>({ model: model as Uint8Array })
    return {
      ...description,
      // Tensors travel as plain values both ways, and are made anew here.
      run: async feeds => unpack(Tensor, await ask<Values>({ id, values: pack(feeds) })),
      async dispose() {
        await ask({ id })
      },
      startProfiling() {},
      endProfiling() {},
    }
  },
}

/** Runs models in a separate thread. The page then goes on while one is loaded or hears a long recording. */
export const runModelsInThread = (): void => registerBackend('thread', inThread, 0)
