import { createContext, useContext } from 'react'
import type { AnswerKind } from '../runs/live.ts'

/** What the chief asks of a node; the first one given is done. */
export interface NodeCommand {
  readonly move?: { readonly x: unknown; readonly y: unknown }
  readonly connectTo?: string
  readonly disconnectFrom?: string
  readonly select?: boolean
}

/** What nodes can do beyond showing themselves. */
export interface NodeTools {
  command(nodeId: string, command: NodeCommand): unknown
  readState(nodeId: string): unknown
  answer(taskId: string, answered: AnswerKind, branch?: string): Promise<unknown>
}

/** It stays the same while its content changes, so that no node is drawn anew for it. */
export const WorkflowLiveContext = createContext<{ readonly current: NodeTools } | null>(null)

export function useNodeTools() {
  const tools = useContext(WorkflowLiveContext)
  if (!tools) throw new Error('Nodes are for the canvas.')
  return tools
}
