import { isMarkedAsUntransferable } from 'node:worker_threads'

// Electron refuses memory that it hasn't allocated itself, which is how many native modules return their results. To
// notice that here as well, this makes the application's own processes do the same.

/** Whether a value lies in such memory. Node marks it, but also the memory that small buffers share. */
const isForeign = (value: unknown): boolean =>
  Buffer.isBuffer(value) &&
  value.buffer.byteLength !== Buffer.poolSize &&
  isMarkedAsUntransferable(value.buffer)

const refusing: ProxyHandler<CallableFunction> = {
  apply(call, self, args) {
    const result = Reflect.apply(call, self, args)
    const parts =
      typeof result === 'object' && result && !Buffer.isBuffer(result) ? Object.values(result) : []
    if ([result, ...parts].some(isForeign)) throw new Error('External buffers are not allowed')
    return result
  },
}

const open = process.dlopen
process.dlopen = (module: { exports: Record<string, unknown> }, ...rest) => {
  open.call(process, module, ...rest)
  for (const [name, value] of Object.entries(module.exports)) {
    if (typeof value === 'function') module.exports[name] = new Proxy(value, refusing)
  }
}
