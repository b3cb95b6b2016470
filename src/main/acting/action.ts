import type { MCPTool } from '../../contract/index.ts'

/** What an action does to what is stored at the service. Nobody knows of a tool that doesn't say. */
export type Effect = 'reads' | 'adds' | 'changes'

/** Something about to be done in a connected service, settled to its last detail. Nothing has been sent yet. */
export interface Action {
  /** As the service calls it: an MCP tool, or an action of its REST interface. */
  readonly name: string
  readonly description?: string
  /** The service, such as `gmail`, and the account at it. */
  readonly platformId: string
  readonly credentialId: string
  readonly route: 'mcp' | 'rest'
  readonly effect: Effect
  readonly input: Readonly<Record<string, unknown>>
  /** What it is done to, by the name that the user knows, where that can be found out. */
  readonly target?: string
}

export const effectOfTool = ({ annotations }: Pick<MCPTool, 'annotations'>): Effect => {
  if (annotations?.readOnlyHint === true) return 'reads'
  return annotations?.destructiveHint === false ? 'adds' : 'changes'
}
