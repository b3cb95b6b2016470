const lines = new Map<string, Promise<unknown>>()

/** Each piece of work waits until all before it in the same line have ended. */
export function inLine<T>(name: string, work: () => Promise<T>): Promise<T> {
  const turn = (lines.get(name) ?? Promise.resolve()).then(work)
  const over = turn.then(
    () => {},
    () => {},
  )
  lines.set(name, over)
  void over.then(() => {
    if (lines.get(name) === over) lines.delete(name)
  })
  return turn
}

/** Services are asked in many places, few of which can be stopped half-way. */
export function unlessAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    if (signal.aborted) reject(signal.reason)
    signal.addEventListener('abort', () => reject(signal.reason), { once: true })
    work.then(resolve, reject)
  })
}
