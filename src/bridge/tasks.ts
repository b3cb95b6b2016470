/*
 * Binds task operations to request channels and offers two separate subscriptions for streamed
 * chunks.
 */
import { request, subscription } from './members.ts'

/**
 * The first five channels begin with `task:`, the others with `tasks:`, so the prefix can't be
 * derived from the member.
 */
export const tasks = {
  create: request('task:create'),
  get: request('task:get'),
  list: request('task:list'),
  update: request('task:update'),
  delete: request('task:delete'),
  softDelete: request('tasks:softDelete'),
  restore: request('tasks:restore'),
  permanentDelete: request('tasks:permanentDelete'),
  permanentDeleteAllDeleted: request('tasks:permanentDeleteAllDeleted'),
  flagIncorrect: request('tasks:flagIncorrect'),
}

export const onTaskStream = subscription('task:streamChunk')
export const onThinkingStream = subscription('task:thinkingChunk')
