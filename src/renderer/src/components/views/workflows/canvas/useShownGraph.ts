import type { Edge } from '@xyflow/react'
import { useLayoutEffect, useMemo, useState } from 'react'
import { buildEdges, buildNodes, type CanvasNode, type Graph } from './graph.ts'

/**
 * Nodes and connections in the form that the graph library needs. The library draws everything again that is a new
 * object, so what hasn't changed stays the same object, however often runs report something.
 */
export function useShownGraph(graph: Graph) {
  const { workflow, steps, edges, agents, allWorkflows, selectedId, live, waiting } = graph
  const built = useMemo(
    () => buildNodes({ workflow, steps, edges, agents, allWorkflows, selectedId, live, waiting }),
    [workflow, steps, edges, agents, allWorkflows, selectedId, live, waiting],
  )
  const [nodes, setNodes] = useState(built)
  useLayoutEffect(() => setNodes(shown => replaced(shown, built, sameNode)), [built])

  const drawn = useMemo(() => buildEdges({ steps, edges }), [steps, edges])
  const [ways, setWays] = useState(drawn)
  useLayoutEffect(() => setWays(shown => replaced(shown, drawn, sameWay)), [drawn])

  return { nodes, setNodes, ways, setWays }
}

/** The new list, with old objects for everything that hasn't changed. If nothing has, the old list itself. */
function replaced<T extends { id: string }>(
  old: T[],
  wanted: readonly T[],
  same: (old: T, wanted: T) => T,
): T[] {
  const before = new Map(old.map(each => [each.id, each]))
  const now = wanted.map(each => {
    const last = before.get(each.id)
    return last ? same(last, each) : each
  })
  return now.length === old.length && now.every((each, index) => each === old[index]) ? old : now
}

/** The old node if it still shows the same. While it is being dragged, its place isn't changed. */
function sameNode(old: CanvasNode, wanted: CanvasNode): CanvasNode {
  const { x, y } = old.dragging ? old.position : wanted.position
  const isSame =
    x === old.position.x &&
    y === old.position.y &&
    old.selected === wanted.selected &&
    Object.entries(wanted.data).every(([key, value]) => value === Reflect.get(old.data, key))
  return isSame ? old : ({ ...old, ...wanted, position: { x, y } } as CanvasNode)
}

const sameWay = (old: Edge, wanted: Edge): Edge =>
  JSON.stringify({ ...old, selected: undefined }) === JSON.stringify(wanted)
    ? old
    : { ...wanted, selected: old.selected }
