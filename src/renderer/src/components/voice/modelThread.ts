import { env, InferenceSession, Tensor } from 'onnxruntime-web/wasm'
import { type Answer, type Opened, pack, type Request, unpack, type Values } from './modelMessages.ts'

// More threads would need shared memory, which pages like this one don't get.
env.wasm.numThreads = 1

const models = new Map<number, InferenceSession>()
let count = 0
/** The answers have to come in the order of the requests. */
let work = Promise.resolve()

self.onmessage = ({ data }: MessageEvent<Request>) => {
  work = work.then(async () => {
    const answer: Answer = await perform(data).then(
      value => ({ value }),
      error => ({ error: `${error}` }),
    )
    self.postMessage(answer)
  })
}

async function perform(request: Request): Promise<Opened | Values> {
  if ('model' in request) {
    const model = await InferenceSession.create(request.model)
    const { inputNames, outputNames, inputMetadata, outputMetadata } = model
    const id = ++count
    models.set(id, model)
    return { id, inputNames, outputNames, inputMetadata, outputMetadata }
  }
  const { id, values } = request
  const model = models.get(id)
  if (!model) throw new Error('This model was released.')
  if (values) return pack(await model.run(unpack(Tensor, values)))
  models.delete(id)
  await model.release()
  return {}
}
