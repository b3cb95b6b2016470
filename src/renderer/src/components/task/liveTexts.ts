const texts = new Map<string, string>()
const readers = new Set<(taskId: string, text: string, done: boolean) => void>()

/** By task: the text that a model is writing now, from its beginning. */
export const liveTexts: ReadonlyMap<string, string> = texts

/**
 * Collects the texts of models while they are written, so that a task can be opened in the middle. Finished ones are in
 * the tasks' records.
 */
export function gatherLiveTexts(): () => void {
  return window.tavik.onTaskStream(({ taskId, chunk, done }) => {
    const text = (texts.get(taskId) ?? '') + chunk
    if (done) texts.delete(taskId)
    else texts.set(taskId, text)
    for (const read of readers) read(taskId, text, done)
  })
}

/** Follows the text of a task. It begins with what has been written already. */
export function readLiveText(taskId: string, onText: (text: string, done: boolean) => void): () => void {
  const read = (id: string, text: string, done: boolean) => {
    if (id === taskId) onText(text, done)
  }
  readers.add(read)
  const text = texts.get(taskId)
  if (text !== undefined) onText(text, false)
  return () => readers.delete(read)
}
