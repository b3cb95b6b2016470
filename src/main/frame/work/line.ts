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

/**
 * Much work can't be stopped half-way. It then goes on to its end, and whoever waits for it gets the reason of the
 * abort at once.
 */
export async function unlessAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  const { promise: aborted, reject } = Promise.withResolvers<never>()
  const leave = () => reject(signal.reason)
  signal.addEventListener('abort', leave)
  if (signal.aborted) leave()
  try {
    return await Promise.race([work, aborted])
  } finally {
    signal.removeEventListener('abort', leave)
  }
}
