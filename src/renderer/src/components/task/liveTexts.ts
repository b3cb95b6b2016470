const texts = new Map<string, string>()
const readers = new Set<(taskId: string, text: string, done: boolean) => void>()

/** What models are writing now, from its beginning, by the ids of the tasks. */
export const liveTexts: ReadonlyMap<string, string> = texts

/** Gathers the texts while they are written, for whoever opens a task in the middle. A finished one is stored. */
export function gatherLiveTexts(): () => void {
  return window.tavik.onTaskStream(({ taskId, chunk, done }) => {
    const text = (texts.get(taskId) ?? '') + chunk
    if (done) texts.delete(taskId)
    else texts.set(taskId, text)
    for (const read of readers) read(taskId, text, done)
  })
}

/** Follows what is written for a task, beginning with what there is already. */
export function readLiveText(taskId: string, onText: (text: string, done: boolean) => void): () => void {
  const read = (id: string, text: string, done: boolean) => {
    if (id === taskId) onText(text, done)
  }
  readers.add(read)
  const text = texts.get(taskId)
  if (text !== undefined) onText(text, false)
  return () => readers.delete(read)
}
