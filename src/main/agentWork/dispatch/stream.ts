import { broadcastToRenderer } from '../../frame/messages/index.ts'

/**
 * Pieces of text are gathered for so long. A fast model writes a thousand a second, and a message for each would choke
 * the pages.
 */
const GATHER_MS = 30

/** Shows all windows what is being written for a task. The last call has an empty text and `done`. */
export const broadcastStreamChunk = chunksTo('task:streamChunk')

/** As `broadcastStreamChunk`, for what the model thinks before it answers. */
export const broadcastThinkingChunk = chunksTo('task:thinkingChunk')

/** Passes on each task's text in order, several pieces at a time, and all of it before the closing message. */
function chunksTo(channel: 'task:streamChunk' | 'task:thinkingChunk') {
  const waiting = new Map<string, string>()

  function flush(taskId: string): void {
    const chunk = waiting.get(taskId)
    waiting.delete(taskId)
    if (chunk) broadcastToRenderer(channel, { taskId, chunk, done: false })
  }

  return (taskId: string, chunk: string, done: boolean): void => {
    if (waiting.size === 0) setTimeout(() => [...waiting.keys()].forEach(flush), GATHER_MS)
    waiting.set(taskId, (waiting.get(taskId) ?? '') + chunk)
    if (!done) return
    flush(taskId)
    broadcastToRenderer(channel, { taskId, chunk: '', done: true })
  }
}
