import { useLayoutEffect } from 'react'
import type { WorkflowStep } from '../../../../../../contract/index.ts'
import { triggerId } from '../../../../../../contract/lines.ts'
import { registerControl, requireAccepted, unregisterControl } from '../../../../../shared/index.ts'
import type { NodeCommand, NodeTools } from './context.ts'

/** Registers the nodes as controls for the chief. All are registered together, since there can be hundreds. */
export function useNodeControls(
  workflowId: string,
  steps: readonly WorkflowStep[],
  tools: { readonly current: NodeTools },
): void {
  const known = steps.map(({ id, name }) => `${id} ${name}`).join()
  // biome-ignore lint/correctness/useExhaustiveDependencies: a step that has only moved keeps its control
  useLayoutEffect(() => {
    const nodes = [{ id: triggerId(workflowId), name: 'Trigger' }, ...steps]
    const controls = nodes.map(({ id, name }) => ({
      id: `canvas.node.${id}`,
      surface: `panel:workflows/canvas#${workflowId}`,
      kind: 'canvasNode' as const,
      label: name,
      getEl: () => document.querySelector(`.react-flow__node[data-id="${id}"]`),
      invoke: async (input: unknown) =>
        requireAccepted(tools.current.command(id, (input ?? {}) as NodeCommand)),
      readState: () => tools.current.readState(id),
    }))
    for (const control of controls) registerControl(control)
    return () => {
      for (const control of controls) unregisterControl(control.id, control)
    }
  }, [workflowId, known, tools])
}
