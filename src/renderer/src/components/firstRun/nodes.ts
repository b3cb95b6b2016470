import type { OnboardingProgress } from '../../../../contract/index.ts'

/** The steps of the first run, in their order. */
export const NODES = [
  { id: 'core', label: 'DUVEVOV', sublabel: 'CORE RUNTIME' },
  { id: 'workspace', label: 'WORKSPACE', sublabel: 'LOCAL STORAGE' },
  { id: 'memory', label: 'MEMORY', sublabel: 'VAULT LAYER' },
  { id: 'providers', label: 'PROVIDERS', sublabel: 'INTELLIGENCE' },
  { id: 'security', label: 'SECURITY', sublabel: 'AUTH CONFIG' },
  { id: 'chief', label: 'CHIEF', sublabel: 'APEX AGENT' },
  { id: 'voice', label: 'VOICE', sublabel: 'VOICE LAYER' },
  { id: 'hr', label: 'HR', sublabel: 'PEOPLE OPS' },
  { id: 'online', label: 'ONLINE', sublabel: 'READY' },
] as const

export type NodeId = (typeof NODES)[number]['id']

/** Where the first run stands. */
export interface Position {
  readonly activeNode: NodeId
  /** In the order of their completion. */
  readonly completedNodes: readonly NodeId[]
}

export type SavedPosition = Pick<OnboardingProgress, 'activeNode' | 'completedNodes'>

const isNode = (id: string): id is NodeId => NODES.some(node => node.id === id)

export function resumedPosition(saved: SavedPosition | null): Position {
  return {
    activeNode: saved && isNode(saved.activeNode) ? saved.activeNode : 'core',
    completedNodes: saved?.completedNodes.filter(isNode) ?? [],
  }
}

/** The position after a step is done. After the last step, that stays active. */
export function positionAfter({ completedNodes }: Position, id: NodeId): Position {
  const next = NODES[NODES.findIndex(node => node.id === id) + 1]
  return {
    activeNode: next?.id ?? id,
    completedNodes: completedNodes.includes(id) ? completedNodes : [...completedNodes, id],
  }
}
