import { createContext, useContext } from 'react'
import type { AnswerKind } from '../runs/live.ts'

/** What the chief wants to do with a node. If several fields are given, only the first counts. */
export interface NodeCommand {
  readonly move?: { readonly x: unknown; readonly y: unknown }
  readonly connectTo?: string
  readonly disconnectFrom?: string
  readonly select?: boolean
}

/** Functions for the nodes. */
export interface NodeTools {
  command(nodeId: string, command: NodeCommand): unknown
  readState(nodeId: string): unknown
  answer(taskId: string, answered: AnswerKind, branch?: string): Promise<unknown>
}

/** The object stays the same while its content changes. Otherwise, every node would be drawn again. */
export const WorkflowLiveContext = createContext<{ readonly current: NodeTools } | null>(null)

export function useNodeTools() {
  const tools = useContext(WorkflowLiveContext)
  if (!tools) throw new Error('Nodes are for the canvas.')
  return tools
}
