import type { MediaKind } from '../../../task/index.ts'

export type OutputType = 'text' | MediaKind

/** What the dispatch bar holds. An empty choice is left to the application. */
export interface Order {
  readonly text: string
  readonly outputType: OutputType
  readonly agentId: string
  readonly providerId: string
  readonly model: string
}

export const NO_ORDER: Order = { text: '', outputType: 'text', agentId: '', providerId: '', model: '' }
